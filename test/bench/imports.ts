// Taking over the chats of another tool: looking at them, against reading and parsing the same lines;
// and importing them, against handing host-core the same sessions ready-made.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { compare } from '#test/compare';
import { startHostCore, temporaryFolder } from '#test/host-core';
import { writeClaudeChats } from '#test/tool-homes';
import { createSessionImport } from '../../src/main/imports/sessions/import.ts';

const CHATS = 10_000;
const ROUNDS = 5;

const home = temporaryFolder();
writeClaudeChats(home.path, CHATS);
const { scan, run } = createSessionImport({ logger: { app() {} }, home: home.path });

const root = join(home.path, '.claude/projects');
/**
 * The names are gathered beforehand, so listing the folders is not part of the time for reading
 * and parsing.
 */
const files = readdirSync(root).flatMap((project) =>
  readdirSync(join(root, project)).map((name) => join(root, project, name)),
);

await compare(
  `${CHATS} chats`,
  {
    'reading and parsing their lines': () => {
      let entries = 0;
      for (const file of files) {
        for (const line of readFileSync(file, 'utf8').split('\n')) {
          // An empty line would make `JSON.parse` throw, so this relies on files that do not end
          // with a line break.
          entries += typeof JSON.parse(line) === 'object' ? 1 : 0;
        }
      }
      // Without chats the baseline would be next to nothing and the comparison worthless.
      if (entries === 0) throw new Error('there are no lines');
    },
    'looking for chats': () => scan(),
  },
  ROUNDS,
);

const { sessions } = await scan();
const ready: unknown[] = [];
// A rehearsal with a client that stores nothing: it notes what would be sent and calls each
// session imported. The other method calls get the same answer. `ready` then holds the finished
// requests in the order in which they came.
await run(
  () =>
    ({
      async call(method: string, params: unknown) {
        if (method === 'session.import') ready.push(params);
        return { imported: true, providers: [] };
      },
    }) as never,
  sessions,
);

/** In a store of its own, since a session is taken once. */
async function inNewStore(work: (host: Awaited<ReturnType<typeof startHostCore>>) => unknown) {
  const folder = temporaryFolder();
  const host = await startHostCore(folder.path);
  // The clock covers the work alone. Starting host-core and ending it stay out of the number that
  // is returned.
  const started = performance.now();
  await work(host);
  const taken = performance.now() - started;
  await host.end();
  folder.remove();
  return taken;
}

await compare(
  `Importing ${CHATS} chats`,
  {
    'sessions that are ready, one after the other': () =>
      inNewStore(async (host) => {
        // These sessions need no reading or converting any more, so the gap to the other entry is
        // what the import itself adds.
        for (const session of ready) await host.request('session.import', session);
      }),
    'chats of another tool': () => inNewStore((host) => run(() => host as never, sessions)),
  },
  3,
);
home.remove();
