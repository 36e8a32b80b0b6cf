/*
 * Starts real processes that compete for the lock of one folder and reads from their standard
 * output what became of each. `beforeAll` prepares the program and a temporary folder; `start`
 * launches a child, records it in `children` and gives the test a way to wait for its next line. A
 * child first prints whether it holds the lock. After that a holder prints the arguments of later
 * starts, and a refused child prints whether the holder was told.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createSourceProgram, type SourceProgram } from '#test/source-program';

/** Asks for the lock at a given moment, says what came of it, and stays if it got it. */
const SOURCE = `
  import { createInstanceLock } from './src/platform/support/instance-lock.ts';
  const [folder, moment, ...argv] = process.argv.slice(2);
  const lock = createInstanceLock();
  lock.onSecondStart(({ argv }) => console.log(JSON.stringify(argv)));
  while (Date.now() < Number(moment));
  const held = lock.request(folder, argv);
  console.log(held ? 'held' : 'refused');
  if (held) setInterval(() => {}, 1000);
  else console.log((await lock.told) ? 'told' : 'the holder hangs');
`;

let program: SourceProgram;
let folder: string;
const children = new Set<ChildProcess>();

beforeAll(async () => {
  program = await createSourceProgram(SOURCE);
  folder = await mkdtemp(join(tmpdir(), 'lock-'));
});
afterAll(async () => {
  for (const child of children) child.kill('SIGKILL');
  await program.dispose();
  await rm(folder, { recursive: true });
});

/**
 * A moment of 0 lies in the past, so the program's waiting loop ends at once.
 */
function start(userData: string, moment = 0, argv: string[] = []) {
  const child = program.start([userData, String(moment), ...argv], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  children.add(child);
  // The iterator keeps its place between calls, so each `line()` gives the next line. After the
  // last one the value is undefined, whatever the cast says.
  const lines = createInterface({ input: child.stdout as NodeJS.ReadableStream })[
    Symbol.asyncIterator
  ]();
  return { child, line: async () => (await lines.next()).value as string };
}

it('tells the holder what a second process was started with', async () => {
  // Too long a path for a socket: both must find the same other place.
  const far = join(folder, 'x'.repeat(120));
  for (const userData of [join(folder, 'near'), far]) {
    const holder = start(userData);
    expect(await holder.line()).toBe('held');
    const argv = ['--open', 'a "quoted" path\nwith a line', '日本'];
    const second = start(userData, 0, argv);
    expect(await second.line()).toBe('refused');
    expect(JSON.parse(await holder.line())).toEqual(argv);
    // Code 0 without a signal: a refused process keeps no timer and ends by itself.
    expect(await once(second.child, 'exit')).toEqual([0, null]);
    // The first holder still lives here, so this shows that a lock counts for its own folder
    // alone.
    expect(await start(`${userData}-other`).line()).toBe('held');
    for (const child of children) child.kill('SIGKILL');
  }
});

it('gives up on a holder that hangs', async () => {
  const userData = join(folder, 'hanging');
  const holder = start(userData);
  expect(await holder.line()).toBe('held');
  // A stopped process still exists and keeps the lock, but it can no longer answer.
  holder.child.kill('SIGSTOP');
  const second = start(userData);
  expect([await second.line(), await second.line()]).toEqual(['refused', 'the holder hangs']);
  await once(second.child, 'exit');
  holder.child.kill('SIGKILL');
});

it('passes to exactly one of many when the holder was killed', async () => {
  const userData = join(folder, 'contested');
  for (let round = 0; round < 3; round++) {
    const holder = start(userData);
    expect(await holder.line()).toBe('held');
    holder.child.kill('SIGKILL');
    await once(holder.child, 'exit');
    // The six rivals spin until this shared moment, 400 ms ahead, so their requests collide
    // instead of following the order in which they started up.
    const moment = Date.now() + 400;
    const rivals = Array.from({ length: 6 }, () => start(userData, moment));
    const answers = await Promise.all(rivals.map((rival) => rival.line()));
    expect(answers.filter((answer) => answer === 'held')).toHaveLength(1);
    for (const { child } of rivals) child.kill('SIGKILL');
    // A rival that has ended by itself has exit code 0 and is not waited for. One ended by a
    // signal has null, so its `close` event is awaited before the next round uses the same folder.
    await Promise.all(rivals.map(({ child }) => child.exitCode ?? once(child, 'close')));
  }
});
