// The thread that talks to the X server. The main thread waits for some of its answers standing
// still, which it could not do for a connection of its own.
import { parentPort, workerData } from 'node:worker_threads';
import x11, { type XDisplay } from 'x11';
import { messageOf } from '#shared/errors';
import { createKeyGrabs } from './key-grabs.ts';
import { createPressFocus } from './press-focus.ts';
import type { Answer, DisplayServices, Notice, Request, WorkerInput } from './protocol.ts';
import { createSelection } from './selection.ts';

const { answers, counter } = workerData as WorkerInput;
const tell = (notice: Notice) => parentPort?.postMessage(notice);

async function serve(display: XDisplay): Promise<void> {
  const { client } = display;
  const grabs = createKeyGrabs(display, (pressed) => tell({ pressed }));
  const selection = await createSelection(display);
  const services: DisplayServices = {
    grab: grabs.grab,
    release: grabs.release,
    focusOnPress: createPressFocus(client),
    pointer: () =>
      new Promise((resolve, reject) => {
        client.QueryPointer(display.screen[0]?.root ?? 0, (error, pointer) =>
          error ? reject(error) : resolve({ x: pointer.rootX, y: pointer.rootY }),
        );
      }),
    readText: selection.read,
    writeText: selection.write,
    clearText: selection.clear,
  };
  parentPort?.on('message', async ({ id, name, args, isSynchronous }: Request) => {
    const service = services[name] as (...args: unknown[]) => unknown;
    const answer: Answer = { id };
    try {
      answer.value = await service(...args);
    } catch (error) {
      answer.error = messageOf(error);
    }
    if (!isSynchronous) return tell(answer);
    answers.postMessage(answer);
    Atomics.add(counter, 0, 1);
    Atomics.notify(counter, 0);
  });
  tell({ isReady: true });
}

const client = x11.createClient((error, display) => {
  if (error) process.exit(1);
  // The client itself tells of no end when it was just speaking.
  display.client.stream.on('close', () => process.exit(0));
  serve(display).catch(() => process.exit(1));
});
// Errors of single requests reach their callbacks; the others concern windows that are gone.
client.on('error', () => {});
