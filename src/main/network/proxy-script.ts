import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { inTime } from '#main/core';

/** Then the script is asked anew: it may go by the time of day. */
const ANSWER_HOLDS_MS = 60_000;
const MAX_ANSWERS = 1000;

const LOAD_TIMEOUT_MS = 3000;
const MAX_LENGTH = 1024 * 1024;
const MEMORY_LIMIT = 32 * 1024 * 1024;
/** A script that computes longer is stopped. One that waits for a name is not waited for. */
const RUN_TIMEOUT_MS = 1000;
const ANSWER_TIMEOUT_MS = 5000;

const SCHEMES: Record<string, string> = {
  PROXY: 'http',
  HTTP: 'http',
  HTTPS: 'https',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
};

/** The first way of "PROXY host:port; DIRECT" and the like that can be gone; nothing for none. */
function firstWay(answer: string): string | undefined {
  for (const way of answer.split(';')) {
    const [kind = '', host] = way.trim().split(/\s+/);
    if (kind.toUpperCase() === 'DIRECT') return undefined;
    const scheme = SCHEMES[kind.toUpperCase()];
    const proxy = `${scheme}://${host}`;
    if (scheme && host && URL.canParse(proxy)) return proxy;
  }
  return undefined;
}

/** Says through which proxy an address is reached; nothing for one that is reached directly. */
export type ProxyScript = (url: URL) => Promise<string | undefined>;

/** Runs a script walled in, with nothing in reach but names and addresses. */
async function startScript(address: string): Promise<(url: string) => Promise<string>> {
  const response = await fetch(address, { signal: AbortSignal.timeout(LOAD_TIMEOUT_MS) });
  if (!response.ok) throw new Error(`the proxy script answers ${response.status}`);
  const script = await response.text();
  if (script.length > MAX_LENGTH) throw new Error('the proxy script is too long');
  const [{ QuickJS }, { createPacResolver }] = await Promise.all([
    import('quickjs-wasi'),
    import('pac-resolver'),
  ]);
  const engine = createRequire(import.meta.url).resolve('quickjs-wasi/quickjs.wasm');
  let deadline = performance.now() + RUN_TIMEOUT_MS;
  const machine = await QuickJS.create({
    wasm: await readFile(engine),
    interruptHandler: () => performance.now() > deadline,
    memoryLimit: MEMORY_LIMIT,
  });
  const find = createPacResolver(machine, script);
  return (url) => {
    deadline = performance.now() + RUN_TIMEOUT_MS;
    return find(url);
  };
}

/**
 * The script by which an organisation names its proxies. Where it can't be read, or fails, addresses
 * are reached directly, as in browsers; a moment later it is tried again.
 */
export function createProxyScript(address: string): ProxyScript {
  const answers = new Map<string, { proxy: Promise<string | undefined>; until: number }>();
  let running: ReturnType<typeof startScript> | undefined;

  async function ask(origin: string): Promise<string | undefined> {
    running ??= startScript(address);
    const find = await running.catch(() => {
      running = undefined;
    });
    if (!find) return undefined;
    // Paths and queries are nobody else's business.
    const answer = find(`${origin}/`).catch(() => undefined);
    return firstWay((await inTime(answer, ANSWER_TIMEOUT_MS)) ?? 'DIRECT');
  }

  return ({ origin }) => {
    // The script itself can't tell how it is reached.
    if (origin === new URL(address).origin) return Promise.resolve(undefined);
    const known = answers.get(origin);
    if (known && performance.now() < known.until) return known.proxy;
    if (answers.size >= MAX_ANSWERS) answers.clear();
    const proxy = ask(origin);
    answers.set(origin, { proxy, until: performance.now() + ANSWER_HOLDS_MS });
    return proxy;
  };
}
