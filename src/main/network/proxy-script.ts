import { Worker } from 'node:worker_threads';
import { inTime, readText } from '#main/core';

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
export interface ProxyScript {
  proxyFor(url: URL): Promise<string | undefined>;
  /** Ends the script. Requests that still wait for its answer go directly. */
  end(): void;
}

/** A program of the build, beside the main one. */
const THREAD_FILE = new URL('./proxy-script-thread.mjs', import.meta.url);

/** A script that runs in a thread of its own: one that never ends would stop the application. */
interface ScriptThread {
  /**
   * Asks the script, which answers for example "PROXY host:port". Without an address, tests whether
   * it still can.
   */
  ask(url?: string): Promise<string>;
  /** A script with a mistake ends its thread. */
  readonly isRunning: boolean;
  end(): void;
}

async function startScript(address: string): Promise<ScriptThread> {
  const response = await fetch(address, { signal: AbortSignal.timeout(LOAD_TIMEOUT_MS) });
  if (!response.ok) throw new Error(`the proxy script answers ${response.status}`);
  const script = await readText(response, MAX_LENGTH);
  const workerData = { script, memoryLimit: MEMORY_LIMIT, runTimeout: RUN_TIMEOUT_MS };
  const worker = new Worker(THREAD_FILE, { workerData });
  worker.unref();
  const waiting = new Map<number, (answer: string) => void>();
  let last = 0;
  let isRunning = true;
  worker.on('message', ({ id, answer }: { id: number; answer: string }) => {
    waiting.get(id)?.(answer);
    waiting.delete(id);
  });
  worker.on('error', () => {});
  worker.on('exit', () => {
    isRunning = false;
    for (const settle of waiting.values()) settle('DIRECT');
    waiting.clear();
  });
  return {
    ask: (url) =>
      new Promise((resolve) => {
        if (!isRunning) return resolve('DIRECT');
        last += 1;
        waiting.set(last, resolve);
        worker.postMessage({ id: last, url });
      }),
    get isRunning() {
      return isRunning;
    },
    end: () => void worker.terminate(),
  };
}

/**
 * The script by which an organisation names its proxies. Where it can't be read, or fails, addresses
 * are reached directly, as in browsers; a moment later it is tried again.
 */
export function createProxyScript(address: string): ProxyScript {
  const answers = new Map<string, { proxy: Promise<string | undefined>; until: number }>();
  let running: ReturnType<typeof startScript> | undefined;
  let restsUntil = 0;

  function end(): void {
    running?.then((thread) => thread.end()).catch(() => {});
    running = undefined;
  }

  async function ask(origin: string): Promise<string | undefined> {
    if (performance.now() < restsUntil) return undefined;
    running ??= startScript(address);
    const started = running;
    const thread = await started.catch(() => {
      running = undefined;
    });
    if (!thread) return undefined;
    // Paths and queries are nobody else's business.
    const answer = await inTime(thread.ask(`${origin}/`), ANSWER_TIMEOUT_MS);
    if (!thread.isRunning && running === started) running = undefined;
    if (answer !== undefined) return firstWay(answer);
    // A script that waits for the address of a host still answers this.
    const listens = await inTime(thread.ask(), RUN_TIMEOUT_MS);
    if (listens === undefined && running === started) {
      restsUntil = performance.now() + ANSWER_HOLDS_MS;
      end();
    }
    return undefined;
  }

  return {
    proxyFor({ origin }) {
      // The script itself can't tell how it is reached.
      if (origin === new URL(address).origin) return Promise.resolve(undefined);
      const known = answers.get(origin);
      if (known && performance.now() < known.until) return known.proxy;
      if (answers.size >= MAX_ANSWERS) answers.clear();
      const proxy = ask(origin);
      answers.set(origin, { proxy, until: performance.now() + ANSWER_HOLDS_MS });
      return proxy;
    },
    end,
  };
}
