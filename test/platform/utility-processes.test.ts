/*
 * Starts real child processes and checks messages, environment, confinement and the way they end.
 * The scripts are written into a temporary folder. They read JSON lines from standard input and
 * write theirs to descriptor 3, which leaves standard output free for ordinary text. `start` runs
 * the shared script `CHILD`, and `next` makes a promise of the next event; tests that need another
 * script spawn it themselves.
 */
import { execFileSync, spawn } from 'node:child_process';
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { UtilityProcess } from '#platform';
import { isAlive } from '#test/alive';
import { createUtilityProcesses } from '../../src/platform/chromium/system/utility-processes.ts';

/** How a script hears and speaks. */
const LINES = `
const send = (message) => require('node:fs').writeSync(3, JSON.stringify(message) + '\\n');
const hear = (onLine) => {
  let rest = '';
  process.stdin.setEncoding('utf8').on('data', (text) => {
    const lines = (rest + text).split('\\n');
    rest = lines.pop();
    lines.forEach(onLine);
  });
};
`;

/**
 * The child parses a line just to see what is wanted and otherwise sends the same line back.
 * Values that plain JSON cannot hold thus return exactly as the layer wrote them.
 */
const CHILD = `${LINES}
hear((line) => {
  const message = JSON.parse(line);
  if (message === 'environment') send({ env: process.env, args: process.argv.slice(2) });
  else if (!message?.leave) require('node:fs').writeSync(3, line + '\\n');
  else {
    // Ends as soon as its last words are on their way.
    process.stdout.write('x'.repeat(200_000));
    process.exitCode = message.leave;
    for (let n = 1; n <= 500; n++) send(n);
    process.stdin.destroy();
  }
});
process.stderr.write('ready');
`;

const processes = createUtilityProcesses();
let folder: string;
let entry: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'utility-'));
  // The blank in the name shows that the path is passed on as one argument.
  entry = join(folder, 'child program.cjs');
  await writeFile(entry, CHILD);
});
afterAll(async () => {
  processes.dispose();
  await rm(folder, { recursive: true });
});

function start(env: Record<string, string> = {}, args: string[] = []): UtilityProcess {
  return processes.spawn(entry, { serviceName: 'wexa-plugin-demo', env, args });
}

/**
 * Resolves with the first payload after the call and ignores later ones, so it has to be called
 * before the event can come.
 */
const next = <T>(event: (listener: (payload: T) => void) => unknown) =>
  new Promise<T>((resolve) => event(resolve));

it('exchanges structured copies, whole and in order', async () => {
  const child = start();
  // Plain JSON would lose or change several of these: the bytes, undefined, the date and NaN. The
  // long string is there to arrive in more than one piece.
  const values = [
    { bytes: new Uint8Array([0, 255]), nothing: null, nested: [{ text: 'ü\0\n\u2028\ud800' }] },
    [undefined, new Date(0), -1.5, Number.NaN, true],
    'x'.repeat(1_000_000),
  ];
  const answers: unknown[] = [];
  // `push` returns the new length, so the third answer is the one that resolves the promise.
  const all = new Promise((resolve) =>
    child.onMessage((message) => answers.push(message) === values.length && resolve(undefined)),
  );
  for (const value of values) child.postMessage(value);
  await all;
  expect(answers).toEqual(values);
  child.kill();
  // A process ended by a signal has no exit code, hence null.
  expect(await next(child.onExit)).toBeNull();
  expect(() => child.postMessage('too late')).toThrow('the process is gone');
});

it('hands over nothing but the given environment', async () => {
  // Set in the parent, so it would show up below if the child inherited the environment.
  process.env.DESKTOP_SECRET = 'not for plugins';
  const child = start({ WEXA_PLUGIN_ID: 'demo' }, ['--flag', 'two words']);
  child.postMessage('environment');
  expect(await next(child.onMessage)).toEqual({
    env: { WEXA_PLUGIN_ID: 'demo' },
    args: ['--flag', 'two words'],
  });
  if (process.platform === 'linux') {
    const shown = execFileSync('ps', ['-o', 'args=', '-p', String(child.pid)], {
      encoding: 'utf8',
    });
    // The list of processes shows the service name alone, without the path of the script or its
    // arguments.
    expect(shown.trim()).toBe('wexa-plugin-demo');
  }
  child.kill();
});

it('confines a script to folders, also when its own lies behind a link', async () => {
  const link = join(folder, 'link');
  await mkdir(join(folder, 'real'));
  await symlink(join(folder, 'real'), link);
  // Source text of a function that runs in the child and tells for a path whether it can be read.
  const reads = `(path) => { try { require('fs').readFileSync(path); return true; } catch { return false; } }`;
  await writeFile(
    join(link, 'reader.cjs'),
    `${LINES} hear((line) => send(JSON.parse(line).map(${reads})));`,
  );
  const child = processes.spawn(join(link, 'reader.cjs'), {
    serviceName: 'reader',
    env: {},
    confinedTo: { read: [], write: [] },
  });
  // The script was started through the link but is asked for by its real path. Its own folder is
  // readable although `read` is empty; `entry` lies one folder higher and is not.
  child.postMessage([join(folder, 'real', 'reader.cjs'), entry]);
  expect(await next(child.onMessage)).toEqual([true, false]);
  child.kill();
});

it('announces the end after the last message and the last output', async () => {
  const child = start();
  let messages = 0;
  let output = 0;
  child.onMessage(() => messages++);
  child.onStdout((text) => {
    output += text.length;
  });
  child.postMessage({ leave: 7 });
  // Nothing is awaited after the exit, so the counts below hold only if messages and output were
  // handed over before it.
  expect(await next(child.onExit)).toBe(7);
  expect([messages, output]).toEqual([500, 200_000]);
});

it('leaves no process behind when the application is killed, not even one that loops', async () => {
  const layer = join(process.cwd(), 'src/platform/chromium/system/utility-processes.ts');
  const deaf = join(folder, 'deaf.cjs');
  const application = join(folder, 'application.mjs');
  // This child ignores SIGTERM and then loops, so it gets to no further event, not even the end of
  // its input. It has to be killed from outside.
  await writeFile(deaf, `${LINES} process.on('SIGTERM', () => {}); send('up'); for (;;);`);
  await writeFile(
    application,
    `import { createUtilityProcesses } from ${JSON.stringify(pathToFileURL(layer).href)};
    const child = createUtilityProcesses().spawn(${JSON.stringify(deaf)}, { serviceName: 'deaf', env: {} });
    child.onMessage(() => console.log(child.pid));`,
  );
  // The application gets a process of its own, so that it can be killed while the test lives on.
  const parent = spawn(process.execPath, [application], { stdio: ['ignore', 'pipe', 'inherit'] });
  // The number is printed when the child's message has arrived, so the child is known to be
  // running by then.
  const pid = await new Promise<number>((resolve) =>
    parent.stdout.on('data', (text) => resolve(Number(text))),
  );
  expect(isAlive(pid)).toBe(true);
  // SIGKILL leaves the application no chance to clean up, so the child's end cannot depend on its
  // exit handlers.
  parent.kill('SIGKILL');
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
});
