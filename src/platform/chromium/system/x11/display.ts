/*
 * Keeps the conversation with the X server in a worker thread and lets this thread ask it either
 * by promise or by standing still. Both ways post a request under a running id. Promised answers
 * return as ordinary worker messages and settle their entry in a map; synchronous ones come
 * through a port of their own, since a blocked thread runs no message handlers.
 */
import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { MessageChannel, receiveMessageOnPort, Worker } from 'node:worker_threads';
import type { Event } from '#platform';
import { Emitter } from '../../../support/emitter.ts';
import type {
  Answer,
  DisplayServices,
  Notice,
  Request,
  ServiceName,
  WorkerInput,
} from './protocol.ts';

type Result<Name extends ServiceName> = Awaited<ReturnType<DisplayServices[Name]>>;

/** The X server that this desktop runs on. */
export interface XDisplayLink {
  ask<Name extends ServiceName>(
    name: Name,
    ...args: Parameters<DisplayServices[Name]>
  ): Promise<Result<Name>>;
  /** Answers before anything else happens; nothing when the server does not in time. */
  askNow<Name extends ServiceName>(
    name: Name,
    ...args: Parameters<DisplayServices[Name]>
  ): Result<Name> | undefined;
  readonly onPressed: Event<string>;
  close(): Promise<void>;
}

const CONNECT_TIMEOUT_MS = 3000;
const STANDSTILL_TIMEOUT_MS = 500;

/** The worker is a program of the build, beside the main one. */
const WORKER_FILE = fileURLToPath(new URL('./x11-worker.mjs', import.meta.url));

/** Answers nothing without an X server. */
export async function connectDisplay(file = WORKER_FILE): Promise<XDisplayLink | undefined> {
  if (process.platform !== 'linux' || !process.env.DISPLAY || !existsSync(file)) return undefined;
  const { port1: answers, port2 } = new MessageChannel();
  const counter = new Int32Array(new SharedArrayBuffer(4));
  const workerData: WorkerInput = { answers: port2, counter };
  // A port can't be copied to another thread, only transferred, while the counter's memory stays
  // shared by both.
  const worker = new Worker(file, { workerData, transferList: [port2] });
  worker.unref();

  const pressed = new Emitter<string>();
  const pending = new Map<number, (answer: Answer) => void>();
  let last = 0;
  let isOpen = true;
  // Without a listener, an error in the worker would be thrown in this thread. The exit that
  // follows does the cleaning up.
  worker.on('error', () => {});
  worker.on('exit', () => {
    isOpen = false;
    for (const [id, settle] of pending) settle({ id, error: 'the display is gone' });
  });

  const isReady = await new Promise<boolean>((resolve) => {
    const timer = setTimeout(resolve, CONNECT_TIMEOUT_MS, false);
    worker.once('exit', () => resolve(false));
    // This listener outlives the start: later notices carry key presses and answers.
    worker.on('message', (notice: Notice) => {
      if ('isReady' in notice) {
        clearTimeout(timer);
        resolve(true);
      } else if ('pressed' in notice) pressed.emit(notice.pressed);
      else pending.get(notice.id)?.(notice);
    });
  });
  if (!isReady) {
    await worker.terminate();
    return undefined;
  }

  const post = (name: ServiceName, args: unknown[], isSynchronous: boolean) => {
    const request: Request = { id: ++last, name, args, isSynchronous };
    worker.postMessage(request);
    return request.id;
  };
  const ask: XDisplayLink['ask'] = (name, ...args) =>
    new Promise((resolve, reject) => {
      if (!isOpen) return reject(new Error('the display is gone'));
      const id = post(name, args, false);
      pending.set(id, ({ value, error }) => {
        pending.delete(id);
        if (error === undefined) resolve(value as Result<typeof name>);
        else reject(new Error(error));
      });
    });

  return {
    ask,
    askNow(name, ...args) {
      if (!isOpen) return undefined;
      const id = post(name, args, true);
      const deadline = Date.now() + STANDSTILL_TIMEOUT_MS;
      for (;;) {
        // Read before the port is emptied. If the count goes from 4 to 5 after that, the wait
        // below finds it changed and returns at once instead of sleeping through the answer.
        const seen = Atomics.load(counter, 0);
        // Answers that came too late for an earlier question lie here, too.
        for (
          let entry = receiveMessageOnPort(answers);
          entry;
          entry = receiveMessageOnPort(answers)
        ) {
          const answer = entry.message as Answer;
          // A failed request carries no value, so it looks the same as a timeout to the caller.
          if (answer.id === id) return answer.value as Result<typeof name>;
        }
        // All rounds share one deadline: if a late answer wakes the thread after 120 ms, 380 of
        // the 500 remain.
        const left = deadline - Date.now();
        if (left <= 0) return undefined;
        Atomics.wait(counter, 0, seen, left);
      }
    },
    onPressed: pressed.event,
    async close() {
      answers.close();
      // Ending the worker fires its exit handler, which rejects the promises still pending.
      await worker.terminate();
    },
  };
}
