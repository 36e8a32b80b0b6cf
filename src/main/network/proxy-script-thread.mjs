// The thread in which a proxy script runs, walled in, with nothing in reach but names and addresses.
// Nothing stops a single long step of it but the end of the thread.
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { parentPort, workerData } from 'node:worker_threads';
import { createPacResolver } from 'pac-resolver';
import { QuickJS } from 'quickjs-wasi';

const { script, memoryLimit, runTimeout } = workerData;
const engine = createRequire(import.meta.url).resolve('quickjs-wasi/quickjs.wasm');
let deadline = performance.now() + runTimeout;
const machine = await QuickJS.create({
  wasm: await readFile(engine),
  interruptHandler: () => performance.now() > deadline,
  memoryLimit,
});
const find = createPacResolver(machine, script);

async function answer(url) {
  deadline = performance.now() + runTimeout;
  return find(url).catch(() => 'DIRECT');
}

// A question without an address only asks whether the thread still listens.
parentPort.on('message', async ({ id, url }) =>
  parentPort.postMessage({ id, answer: url ? await answer(url) : 'DIRECT' }),
);
