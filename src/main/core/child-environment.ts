const INHERITED_ENV_KEYS = [
  'PATH',
  'SystemRoot',
  'windir',
  'TEMP',
  'TMP',
  'TMPDIR',
  'LANG',
  'HOME',
  'USER',
  'USERPROFILE',
];

/** The environment of foreign programs: enough to run, and no keys. */
export function minimalChildEnv(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  return Object.fromEntries(
    INHERITED_ENV_KEYS.flatMap((name) => {
      const value = env[name];
      return value ? [[name, value]] : [];
    }),
  );
}
