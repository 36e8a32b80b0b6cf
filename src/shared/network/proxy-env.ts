const NAMES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'];

/** The variables that send a program's requests through a proxy. */
export const PROXY_ENV_KEYS: ReadonlySet<string> = new Set([
  ...NAMES,
  ...NAMES.map((name) => name.toLowerCase()),
  // Without it Node.js ignores the others.
  'NODE_USE_ENV_PROXY',
]);

/** The variables of an environment that say so. */
export function proxyVariablesOf<Value>(env: Record<string, Value>): Record<string, Value> {
  return Object.fromEntries(Object.entries(env).filter(([name]) => PROXY_ENV_KEYS.has(name)));
}

/** A copy of an environment for a program that must reach its peers directly. */
export function stripProxyEnv<Value>(env: Record<string, Value>): Record<string, Value> {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !PROXY_ENV_KEYS.has(name)));
}
