// The store of all durable data and the agent's tools, behind JSON-RPC lines on the standard
// streams. Ends when its input ends.
import { closeSync, mkdirSync, openSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { Worker } from 'node:worker_threads';
import { messageOf } from '#shared/errors';
import { createGroupCommit } from './database/group-commit.ts';
import { openDatabase } from './database/open.ts';
import { missingMethod } from './server/missing.ts';
import { LineServer } from './server/server.ts';
import { createStore } from './store.ts';
import { REVIEW_MIGRATIONS } from './tools/index.ts';

/** What still runs when the input has ended gets this long to come to its end. */
const ENDING_MS = 2000;

function start() {
  const dataDir = process.env.WEXA_DESKTOP_DATA_DIR;
  if (!dataDir) throw new Error('WEXA_DESKTOP_DATA_DIR must name the data directory');
  mkdirSync(dataDir, { recursive: true });
  const open = (name: string, migrations?: readonly string[]) => {
    const file = join(dataDir, name);
    // Made here so that nobody else can read it, nor the log beside it, which takes over its mode.
    closeSync(openSync(file, 'a', 0o600));
    return openDatabase(file, migrations);
  };
  const database = open('host-core.sqlite');
  const reviews = open('reviews.sqlite', REVIEW_MIGRATIONS);

  new Worker(new URL('./host-core-parent-watch.mjs', import.meta.url))
    .on('error', (error) => console.error(`warning: no watch on the parent: ${messageOf(error)}`))
    .unref();

  const server = new LineServer({
    input: process.stdin,
    output: process.stdout,
    commit: createGroupCommit(database),
  });
  const { notify } = server;
  // The desktop keeps the browser's profile in a folder of its own.
  const privateFolders = [dataDir, process.env.WEXA_DESKTOP_SHELL_DIR ?? dataDir];
  const core = { database, dataDir, notify, now: () => new Date() };
  const store = createStore(core, reviews, privateFolders);

  const end = (code: number) => {
    database.close();
    reviews.close();
    process.exit(code);
  };
  process.stdout.on('error', () => end(1));
  process.stdin.once('end', () => setTimeout(() => end(0), ENDING_MS));
  void server.finished.then(() => process.stdout.write('', () => end(0)));

  server.serve({
    store: store.handlers,
    tasks: store.tasks,
    missing: missingMethod,
    stop: store.stop,
  });
}

// A terminal tells all programs at once to end. This one is told by the main process, in its turn.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});

try {
  start();
} catch (error) {
  console.error(`error: ${messageOf(error)}`);
  process.exitCode = 1;
}
