// What two gigabytes of chats of another tool cost the main process: how long it can answer nobody,
// and how much it holds.
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { CodedError } from '#shared/errors';
import { startHostCore, temporaryFolder } from '#test/host-core';
import { claudeChat } from '#test/tool-homes';
import { createSessionImport } from '../../src/main/imports/sessions/import.ts';

/**
 * Twenty files of 100 MiB each, which are the two gigabytes.
 */
const CHATS = 20;
const CHAT_BYTES = 100 * 1024 * 1024;
const IMPORTED = 5;
/** Host-core takes no longer request; the application's own client refuses it beforehand. */
const MAX_REQUEST = 60 * 1024 * 1024;

const home = temporaryFolder();
const store = temporaryFolder();
const folder = join(home.path, '.claude/projects/harbour');
mkdirSync(folder, { recursive: true });
/**
 * One short chat with long texts, turned into lines once and then repeated, so that making the
 * files takes little work.
 */
const lines = claudeChat(1, 4, 'x'.repeat(200_000)).map((line) => `${JSON.stringify(line)}\n`);
const part = lines.join('');
for (let chat = 0; chat < CHATS; chat += 1) {
  const path = join(folder, `${chat}.jsonl`);
  // Appends whole copies, so no line is cut, and a file ends up at most one copy above the wanted
  // size. Only one copy is held in memory at a time.
  for (let size = 0; size < CHAT_BYTES; size += part.length) appendFileSync(path, part);
}

/**
 * A timer is due every 5 ms. While the main thread is busy it cannot fire, so the longest gap
 * between two ticks shows how long nobody was answered: ticks at 100 and 380 ms make 280 ms.
 */
async function watch<Result>(what: string, work: () => Promise<Result>): Promise<Result> {
  const began = performance.now();
  let last = began;
  let pause = 0;
  let held = 0;
  const timer = setInterval(() => {
    const now = performance.now();
    pause = Math.max(pause, now - last);
    // The memory of the whole process, not only what the work added to it.
    held = Math.max(held, process.memoryUsage.rss());
    last = now;
  }, 5);
  const result = await work();
  clearInterval(timer);
  const seconds = ((performance.now() - began) / 1000).toFixed(1);
  const facts = `${pause.toFixed(0)} ms without an answer at most, ${(held / 2 ** 20).toFixed(0)} MiB held`;
  console.log(`${what}: ${seconds} s, ${facts}`);
  return result;
}

const { scan, run } = createSessionImport({ logger: { app() {} }, home: home.path });
const { sessions } = await watch(`Looking at ${CHATS} chats of 100 MiB`, () => scan());
const host = await startHostCore(store.path);
/**
 * Stands in for the application's client: `run` meets a coded error for a request that is too
 * long, and host-core never sees it.
 */
const client = {
  async call(method: string, params: unknown) {
    if (JSON.stringify(params).length < MAX_REQUEST) return host.request(method, params);
    throw new CodedError('LIMIT_EXCEEDED', 'The request is too long');
  },
};
const counts = await watch(`Importing ${IMPORTED} of them`, () =>
  run(() => client as never, sessions.slice(0, IMPORTED)),
);
console.log(counts);
// Host-core works in the store's folder, so it ends before the folder goes.
await host.end();
store.remove();
home.remove();
