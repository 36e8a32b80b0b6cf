// The store of all durable data and the agent's tools, behind JSON-RPC lines on the standard
// streams. Ends when its input ends.
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { Worker } from 'node:worker_threads';
import { GLOBAL_INSTRUCTIONS } from '#shared/documents';
import { messageOf } from '#shared/errors';
import { createGroupCommit } from './database/group-commit.ts';
import { type StoreFile, storeFile } from './database/store-file.ts';
import { openReviews } from './lasting-reviews.ts';
import { systemKeyStore } from './providers/key-store.ts';
import { missingMethod } from './server/missing.ts';
import { LineServer } from './server/server.ts';
import { createStore } from './store.ts';

/** Running requests get this long to finish when the input has ended. */
const ENDING_MS = 2000;

function serve(dataDir: string, file: StoreFile, reviews: ReturnType<typeof openReviews>) {
  const database = file.open();

  new Worker(new URL('./host-core-parent-watch.mjs', import.meta.url))
    .on('error', (error) => console.error(`warning: no watch on the parent: ${messageOf(error)}`))
    .unref();

  const server = new LineServer({
    input: process.stdin,
    output: process.stdout,
    commit: file.watched(createGroupCommit(database)),
  });
  const { notify } = server;
  // The desktop keeps the browser's profile in a folder of its own.
  const privateFolders = [dataDir, process.env.WEXA_DESKTOP_SHELL_DIR ?? dataDir];
  // A store that is thrown away again, as in a test, leaves nothing with the system.
  const hasKeyStore = process.env.WEXA_DESKTOP_KEY_STORE !== 'none';
  const core = { database, dataDir, notify, now: () => new Date() };
  const store = file.reading(() =>
    createStore(core, reviews, privateFolders, {
      ...(hasKeyStore && { keyStore: systemKeyStore }),
      bundledFolder: process.env.WEXA_DESKTOP_BUILTIN_PLUGINS_DIR,
      agentsFolder: process.env.WEXA_DESKTOP_AGENTS_DIR?.trim() || join(homedir(), '.agents'),
      instructionsFile: join(homedir(), GLOBAL_INSTRUCTIONS),
    }),
  );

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
    waitsFor: store.waitsFor,
    stop: store.stop,
  });
}

// A terminal tells all programs at once to end. This one is told by the main process, in its turn.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});

try {
  const dataDir = process.env.WEXA_DESKTOP_DATA_DIR;
  if (!dataDir) throw new Error('WEXA_DESKTOP_DATA_DIR must name the data directory');
  mkdirSync(dataDir, { recursive: true });
  const file = storeFile(dataDir);
  // Only one program has these open at a time: a store is never opened while another one renews it.
  const reviews = openReviews(join(dataDir, 'reviews.sqlite'));
  // Asked for by the user, in the place of a store that is damaged.
  if (process.argv.includes('--renew-store')) {
    file.renew();
    reviews.close();
  } else serve(dataDir, file, reviews);
} catch (error) {
  console.error(`error: ${messageOf(error)}`);
  process.exitCode = 1;
}
