// Somebody works at three devices that share what they set up: writes, renames and deletes, closes
// projects, goes back, while folders are away, files are half written and programs are killed. In the
// end nothing is gone that a person made, unless a person deleted that very thing.
// node scripts/soak.mjs sync [HISTORIES] [FIRST SEED]
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import SqliteDatabase from 'better-sqlite3';
import { messageOf } from '#shared/errors';
import { type Act, actsOf, copyFolder, Desks, live } from '#test/sync-desks';
import { connectionTo, endAll, joinVault, later, startDevice } from '#test/sync-devices';
import { removeServers, type ServerName, startWebDavServer } from '#test/webdav-servers';

const [count = 50, firstSeed = 1] = process.argv.slice(2).map(Number);
const serverName = (process.env.SYNC_SERVER ?? 'webdav-server') as ServerName;
const mode = serverName === 'webdav-server' ? 'appendOnly' : 'strict';
const SIDE_BY_SIDE = 3;
const MOST_TRIES = 40;
/** Starting the programs takes longer than a history. */
const IN_ONE_LIFE = 10;

/** Nobody pulls the plug here: a disk in memory will do, for which the stores need not wait. */
const MEMORY = '/dev/shm';
const folder = mkdtempSync(join(existsSync(MEMORY) ? MEMORY : tmpdir(), 'desks-'));
process.env.TMPDIR = folder;
const running = await startWebDavServer(serverName);
later(running.stop);

/** Devices that have joined an empty vault: each history begins with a copy of them. */
const connection = { ...connectionTo(running.url, mode), directory: 'first' };
const first = [0, 1, 2].map((place) => startDevice(join(folder, `first-${place}`)));
for (const device of first) await joinVault(device, connection);
for (const device of first) await device.end();

let lives = 0;

interface Played {
  /** How many histories went well. */
  whole: number;
  /** What the next one has lost. */
  lost: readonly string[];
  /** Where that stood after which act. */
  story: readonly string[];
}

/** Some histories one after the other, at the same desks. */
async function play(histories: readonly (readonly Act[])[]): Promise<Played> {
  const name = `life-${++lives}`;
  copyFolder(join(running.folder, 'first'), join(running.folder, name));
  const folders = first.map(({ dataDir }, place) => {
    const copy = copyFolder(dataDir, join(folder, `${name}-${place}`));
    const database = new SqliteDatabase(join(copy, 'host-core.sqlite'));
    const set = "UPDATE sync_vault SET value = json_set(value, '$.directory', ?) WHERE name = ?";
    database.prepare(set).run(name, 'connection');
    database.close();
    return copy;
  });
  const desks = new Desks(folders, { ...connection, directory: name });
  try {
    for (const [index, acts] of histories.entries()) {
      const lost = await live(desks, acts).catch((error) => [messageOf(error)]);
      if (lost.length > 0) return { whole: index, lost, story: desks.storyOf(lost) };
    }
    return { whole: histories.length, lost: [], story: [] };
  } finally {
    await desks.end();
    for (const copy of folders) rmSync(copy, { recursive: true, force: true });
  }
}

/** The fewest acts that still lose something, as far as a few tries tell. */
async function shortened(acts: readonly Act[]): Promise<readonly Act[]> {
  let left = acts;
  let tries = 0;
  for (let size = Math.ceil(left.length / 2); size >= 1; size = Math.floor(size / 2)) {
    for (let at = 0; at < left.length && tries < MOST_TRIES; tries += 1) {
      const fewer = [...left.slice(0, at), ...left.slice(at + size)];
      if ((await play([fewer])).lost.length > 0) left = fewer;
      else at += size;
    }
  }
  return left;
}

const started = performance.now();
const seeds = Array.from({ length: count }, (_, index) => firstSeed + index);
let broken = 0;
await Promise.all(
  Array.from({ length: SIDE_BY_SIDE }, async () => {
    while (seeds.length > 0) {
      const some = seeds.splice(0, IN_ONE_LIFE);
      const { whole, lost, story } = await play(some.map(actsOf));
      const seed = some[whole];
      if (seed === undefined) continue;
      broken += 1;
      seeds.unshift(...some.slice(whole + 1));
      console.log(
        `seed ${seed}, after ${some.slice(0, whole).join(' ') || 'none'}: lost ${lost.join(', ')}`,
      );
      for (const line of story) console.log(`  ${line}`);
      const told = await shortened(some.slice(0, whole + 1).flatMap(actsOf));
      console.log('The same in short, if it was no chance:');
      console.log(told.map(({ what, numbers }) => `  ${what} ${numbers.join(' ')}`).join('\n'));
    }
  }),
);
const seconds = ((performance.now() - started) / 1000).toFixed(0);
console.log(
  `${count - broken} of ${count} histories over ${serverName} lost nothing, in ${seconds} s`,
);
await endAll();
removeServers();
rmSync(folder, { recursive: true, force: true });
process.exitCode = broken === 0 ? 0 : 1;
