// What the process of a plugin costs. Host calls are held against a bare child that sends the same
// messages to a parent that answers at once; memory against a bare child with an empty module.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { UtilityProcess } from '#platform';
import { hostApiNames } from '#shared/plugins';
import { compare } from '#test/compare';
import { createPluginBench } from '#test/plugin';
import type { Handler, Handlers } from '../../src/main/plugins/api/handler.ts';
import { createUtilityProcesses } from '../../src/platform/chromium/system/utility-processes.ts';

const CALLS = 3000;
/** Both make the same number of calls, so many at a time, and answer how long that has taken. */
const WORK = `async (call, atOnce) => {
  const from = performance.now();
  for (let n = 0; n < ${CALLS}; n += atOnce) await Promise.all(Array.from({ length: atOnce }, call));
  return performance.now() - from;
}`;
/**
 * Messages are lines of JSON: they leave through file descriptor 3 and arrive on standard input.
 * JSON escapes line breaks within strings, so a line is always a whole message.
 */
const LINES = `
const send = (message) => require('node:fs').writeSync(3, JSON.stringify(message) + '\\n');
const hear = (onMessage) =>
  require('node:readline')
    .createInterface({ input: process.stdin })
    .on('line', (line) => onMessage(JSON.parse(line)));
`;
/**
 * A call keeps its resolver under a fresh id until the answer with that id releases it. A message
 * with atOnce starts the work instead, and the time goes back without an id, by which the parent
 * tells it from a call.
 */
const BARE = `${LINES}
const waiting = new Map();
let next = 0;
const call = () => new Promise((resolve) => {
  waiting.set(++next, resolve);
  send({ id: next, api: 'app.getVersion', args: [] });
});
hear(async ({ id, atOnce }) => {
  if (atOnce) send({ time: await (${WORK})(call, atOnce) });
  else { waiting.get(id)(); waiting.delete(id); }
});`;

const folder = mkdtempSync(join(tmpdir(), 'tessary-plugins-'));
const processes = createUtilityProcesses();
const startBare = (name: string, source: string): UtilityProcess => {
  // The ending .cjs makes Node read the source as CommonJS, which its require needs, whatever
  // package surrounds it.
  const file = join(folder, `${name}.cjs`);
  writeFileSync(file, source);
  return processes.spawn(file, { serviceName: name, env: {} });
};

const bare = startBare('bare', BARE);
/**
 * Replaced by each run of askBare, so just one measurement may be under way at a time.
 */
let tellTime = (_: number) => {};
bare.onMessage((message) => {
  const { id, time } = message as { id: number; time?: number };
  if (time === undefined) bare.postMessage({ id, value: '1' });
  else tellTime(time);
});
const askBare = (atOnce: number) => () => {
  const time = new Promise<number>((resolve) => {
    // The resolver is in place before the child is asked, so its time cannot arrive unheard.
    tellTime = resolve;
  });
  bare.postMessage({ atOnce });
  return time;
};

/**
 * Every function of the host gives the same constant as the parent of the bare child. What is
 * compared is thus the way there and back, not the work of an API.
 */
const answers = hostApiNames.map((name): [string, Handler] => [name, () => '1']);
const api = Object.fromEntries(answers) as Handlers;
const bench = createPluginBench({ api });
await bench.load('a.busy', {
  module: `module.exports = {
    onPanelInvoke: (_, { atOnce }) => (${WORK})(() => wexa.app.getVersion(), atOnce),
  };`,
});
/**
 * The pause is 3000 / 5000 of a second, 600 ms. It is not in the result, because the plugin reads
 * the clock itself inside WORK.
 */
const askPlugin = (atOnce: number) => async () => {
  // Calls beyond a burst are slowed down on purpose; this is about the usual ones.
  await sleep((CALLS / 5000) * 1000);
  const run = bench.runtime.getLoaded('a.busy');
  return Number(await run?.ask('panel.invoke', { channel: 'work', payload: { atOnce } }));
};
// WORK counts in whole batches: 16 at a time makes 188 batches and so 3,008 calls, on both sides
// alike.
for (const atOnce of [1, 16]) {
  await compare(`${CALLS} host calls, ${atOnce} at a time`, {
    'a bare child': askBare(atOnce),
    'a plugin': askPlugin(atOnce),
  });
}

/** What a process has for itself, in megabytes. */
function privateMemory(pid: number | undefined): number {
  // Linux gives these sizes in kB. Private pages, clean and dirty, are added up and shared ones
  // left out: 2,048 and 10,240 give 12 MB.
  const rollup = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
  const sizes = [...rollup.matchAll(/^Private_(?:Clean|Dirty): +(\d+)/gm)];
  return sizes.reduce((sum, [, size]) => sum + Number(size), 0) / 1024;
}
if (process.platform === 'linux') {
  // Listening on standard input keeps this child alive; a module that did nothing would end before
  // it could be measured.
  const empty = startBare('empty', `${LINES} hear(() => {});`);
  // The plugin tells its own process id, which is then looked up under /proc.
  const module = 'module.exports = { onPanelInvoke: () => process.pid };';
  await bench.load('a.idle', { module });
  const idle = bench.runtime.getLoaded('a.idle');
  const pid = Number(await idle?.ask('panel.invoke', { channel: 'pid', payload: {} }));
  // Both processes get time to settle before they are read one right after the other.
  await sleep(3000);
  const [ours, theirs] = [privateMemory(pid), privateMemory(empty.pid)];
  console.log(`private memory of an idle plugin: ${ours.toFixed(1)} MB`);
  console.log(
    `  of a bare child: ${theirs.toFixed(1)} MB, ${(ours / theirs).toFixed(2)} times that`,
  );
}
// The processes end before the folder with the bare children's files is removed.
await bench.end();
processes.dispose();
rmSync(folder, { recursive: true });
process.exit();
