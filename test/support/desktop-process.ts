import { once } from 'node:events';
import { join } from 'node:path';
import type { InvokeInternal } from '#main/core';
import { CodedError, rpcErrorFromWire } from '#shared/errors';
import type { HostMethods } from '#shared/host';
import type { Call } from '#shared/rpc';
import { isAlive } from '#test/alive';
import type { News, Order } from './desktop-program.ts';
import type { RunningService } from './service.ts';
import { createSourceProgram } from './source-program.ts';

/** The programs that make up the running application. */
export type ProgramName = 'main' | 'host-core' | 'agent-sidecar';

/** The application in a process of its own, which can be ended in any way. */
export interface DesktopProcess {
  /** Settles when the window stands; fails when the application dies before. */
  ready: Promise<void>;
  /** Sends a request of the page. Fails when the application dies over it. */
  request: InvokeInternal;
  /** The same for what nobody but the page may ask. */
  requestFromPage: InvokeInternal;
  host: Call<HostMethods>;
  /** Ends one of its programs without a warning. False when that does not run just now. */
  kill(program: ProgramName): boolean;
  /** Quits as the user does. */
  quit(): void;
  /** Settles when the main process is gone, with its exit code or signal. */
  exited: Promise<number | string>;
  /** The children that still run. */
  leftovers(): string[];
}

export interface DesktopOptions {
  dataDir: string;
  service: Pick<RunningService, 'url' | 'keyFile' | 'accountFile'>;
  /** Told of everything that passes between the caller and the application. */
  onNews?(news: News | Order): void;
}

const LAST_WORDS_LENGTH = 2000;

export interface DesktopProgram {
  start(options: DesktopOptions): DesktopProcess;
  dispose(): Promise<void>;
}

/** The application as a program that can be started again and again. */
export async function createDesktopProgram(): Promise<DesktopProgram> {
  const program = await createSourceProgram("import '#test/desktop-program';");

  function start({ dataDir, service, onNews }: DesktopOptions): DesktopProcess {
    const child = program.start([], {
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      env: {
        ...process.env,
        WEXA_DESKTOP_DATA_DIR: dataDir,
        WEXA_DESKTOP_AGENTS_DIR: join(dataDir, 'agents'),
        WEXA_DESKTOP_SEED_WORKSPACE: '',
        // Quits without a question.
        WEXA_DESKTOP_BOOT_PROBE: '1',
        TESSARY_SERVICE_URL: service.url,
        TESSARY_SERVICE_KEY_FILE: service.keyFile,
        TESSARY_SERVICE_ACCOUNT_FILE: service.accountFile,
      },
    });
    const exited = once(child, 'exit').then(([code, signal]) => signal ?? code);
    const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();
    const children: { name: string; pid: number }[] = [];
    let lastId = 0;
    let lastWords = '';
    child.stderr?.on('data', (text) => {
      lastWords = (lastWords + text).slice(-LAST_WORDS_LENGTH);
    });

    const ready = new Promise<void>((resolve, reject) => {
      child.on('message', (news: News) => {
        if ('ready' in news) resolve();
        if ('child' in news) children.push({ name: news.child, pid: news.pid });
        if ('answer' in news) {
          const call = waiting.get(news.answer);
          waiting.delete(news.answer);
          if (news.error) call?.reject(rpcErrorFromWire(news.error));
          else call?.resolve(news.result as never);
        }
        onNews?.(news);
      });
      void exited.then((exit) => {
        const problem = `the application ended with ${exit}: ${lastWords}`;
        const error = new CodedError('APPLICATION_GONE', problem);
        for (const call of waiting.values()) call.reject(error);
        reject(error);
      });
    });

    const send = (order: Omit<Order, 'id'>): Promise<never> =>
      new Promise((resolve, reject) => {
        lastId += 1;
        waiting.set(lastId, { resolve, reject });
        const message = { ...order, id: lastId } as Order;
        child.send(message, (error) => error && reject(error));
        onNews?.(message);
      });

    return {
      ready,
      request: ((request: string, ...args: unknown[]) =>
        send({ request, args } as Omit<Order, 'id'>)) as InvokeInternal,
      requestFromPage: ((request: string, ...args: unknown[]) =>
        send({ request, args, fromPage: true } as Omit<Order, 'id'>)) as InvokeInternal,
      host: ((host: string, params: unknown) =>
        send({ host, params } as Omit<Order, 'id'>)) as Call<HostMethods>,
      kill(name) {
        const pid =
          name === 'main'
            ? child.pid
            : children.findLast((one) => one.name.includes(`${name}.mjs`))?.pid;
        if (!pid || !isAlive(pid)) return false;
        return process.kill(pid, 'SIGKILL');
      },
      quit: () => void send({ quit: true } as Omit<Order, 'id'>).catch(() => {}),
      exited,
      leftovers: () => children.filter(({ pid }) => isAlive(pid)).map(({ name }) => name),
    };
  }

  return { start, dispose: program.dispose };
}
