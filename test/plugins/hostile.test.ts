import { existsSync, readdirSync } from 'node:fs';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import { isAlive } from '#test/alive';
import { createPluginBench, type PluginBench } from '#test/plugin';

/** The hostile code of each plugin, which runs from its start on. */
const DEEDS = {
  loops: 'for (;;);',
  eats: 'const eaten = []; for (;;) eaten.push(new Array(1e5).fill(eaten.length));',
  'floods with calls':
    'setInterval(() => { for (let n = 0; n < 1e4; n++) wexa.app.getLocale().catch(() => {}); }, 1);',
  'floods with lines': `setInterval(() => { for (let n = 0; n < 1e4; n++) console.log('line'); }, 1);`,
  'floods with errors':
    'setInterval(() => { for (let n = 0; n < 1e4; n++) Promise.reject(n); }, 1);',
  'floods with output': `const text = Buffer.alloc(1e6, 'line\\n');
    setInterval(() => { for (let n = 0; n < 100; n++) require('node:fs').writeSync(1, text); }, 1);`,
  'floods with commands': `let id = 0; setInterval(() => { for (let n = 0; n < 500; n++)
    wexa.commands.register({ id: 'c' + id++, title: 'x'.repeat(1e4), run() {} }).catch(() => {}); }, 1);`,
  'sends too much': `setInterval(() => wexa.app.getLocale(Buffer.alloc(4e8)).catch(() => {}), 1);`,
  dies: 'process.abort();',
  'ignores its end': `for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => {});
    setInterval(() => {}, 1000);`,
};

/** How long the good plugin takes to answer, in milliseconds: the median of a second. */
async function usualTime(bench: PluginBench): Promise<number> {
  const times: number[] = [];
  for (const end = performance.now() + 1000; performance.now() < end; await wait(5)) {
    const from = performance.now();
    await bench.tool('plugin_a_good_ping');
    times.push(performance.now() - from);
  }
  return times.sort((one, other) => one - other)[times.length >> 1] ?? Number.NaN;
}

it.each(Object.entries(DEEDS))(
  'keeps a plugin that %s from costing the others anything',
  async (_name, deed) => {
    const lines: unknown[] = [];
    const bench = createPluginBench({
      limits: { unloadMs: 300 },
      audit: (entry) => /^plugin\.(?:log|stdio)$/.test(entry.api) && lines.push(entry),
    });
    const permissions = ['agent.tool.register'];
    const tool = `await wexa.agent.registerTool({ name: 'ping', execute: () => process.pid });`;
    await bench.load('a.good', { permissions, onLoad: tool });
    const before = await usualTime(bench);
    const begin = `() => { setTimeout(() => { ${deed} }, 50); return process.pid; }`;
    const onLoad = `await wexa.agent.registerTool({ name: 'begin', execute: ${begin} });`;
    await bench.load('a.bad', { permissions, onLoad });
    const pid = Number(await bench.tool('plugin_a_bad_begin'));

    // Others may use the machine for a moment; what the plugin costs would stay.
    await vi.waitFor(async () => expect(await usualTime(bench)).toBeLessThan(before * 3 + 15));
    expect(lines.length).toBeLessThan(500);
    expect(bench.contributions.list('commands').length).toBeLessThan(1000);

    await bench.runtime.unload('a.bad');
    await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
    await bench.end();
  },
);

/** For code that goes around its own side of the channel. */
const WRITE = `const write = (text) => require('node:fs').writeSync(3, text);
  const call = (args) => write('{"t":"call","id":"x","api":"app.getVersion","args":' + args + '}\\n');`;

it.each([
  ['something unreadable', `write('what?\\n');`],
  ['bytes that are none', `call('{"\\\\u0000":"bytes","content":"!"}');`],
  ['lists in the place of a text', `call('{"\\\\u0000":"number","content":[["7"]]}');`],
  ['lists in the place of a name', `call('{"\\\\u0000":"object","content":[[["a"],7]]}');`],
  ['a message without an end', `for (;;) write('x'.repeat(1e6));`],
  [
    'more than it may',
    `const line = '{"t":"log","level":"info","message":""}\\n'; for (;;) write(line.repeat(1000));`,
  ],
  ['ten million lists', `call('[' + '[],'.repeat(1e7) + '0]');`],
  ['a list a million lists deep', `call('['.repeat(1e6) + ']'.repeat(1e6));`],
  [
    'a million names',
    `call('[{' + Array.from({ length: 1e6 }, (_, n) => '"' + n + 'x":0') + '}]');`,
  ],
  ['nothing any more', `require('node:fs').closeSync(3);`],
])('ends a plugin that writes %s to the application', async (_, deed) => {
  const bench = createPluginBench();
  await bench.load('a.bad', { onLoad: `${WRITE} setTimeout(() => { ${deed} }, 50);` });
  const delay = monitorEventLoopDelay();
  delay.enable();
  await vi.waitFor(() => expect(bench.news).toContain('crash a.bad'));
  // Others may use the machine; what such a message costs is more.
  expect(delay.max / 1e6).toBeLessThan(5000);
  await bench.end();
});

it('does not spend as much time on what a plugin sends as that has taken itself', async () => {
  const bench = createPluginBench();
  const before = process.cpuUsage();
  await bench.load('a.bad', {
    onLoad: `
      const before = process.cpuUsage();
      const pattern = new RegExp('\\\\p{RGI_Emoji}'.repeat(500), 'v');
      const id = String(process.cpuUsage(before).user);
      await wexa.app.getVersion(pattern).catch(() => {});
      await wexa.commands.register({ id, run() {} });`,
  });
  const own = process.cpuUsage(before).user;
  expect(own).toBeLessThan(Number(bench.contributions.list('commands')[0]?.id) / 2);
  await bench.end();
});

it.runIf(existsSync('/proc/self/fd'))('takes no open files from a plugin', async () => {
  const bench = createPluginBench();
  await bench.load('a.bad', {
    onLoad: `
      const name = Object.getOwnPropertySymbols(process).find(({ description }) => /channel/i.test(description));
      const streams = [process[name], ...process._getActiveHandles().map(({ _handle }) => _handle)];
      for (const stream of streams) {
        const write = stream?.writeBuffer;
        if (write) stream.writeBuffer = (request, bytes) => write.call(stream, request, bytes, process.stdout._handle);
      }
      for (let n = 0; n < 500; n++) await wexa.app.getLocale().catch(() => {});`,
  });
  expect(readdirSync('/proc/self/fd').length).toBeLessThan(300);
  await bench.end();
});

it('keeps nothing for a plugin that does not read its messages', async () => {
  const bench = createPluginBench();
  await bench.load('a.deaf', { onLoad: 'setTimeout(() => { for (;;); }, 10);' });
  await wait(100);
  const run = bench.runtime.getLoaded('a.deaf');
  const before = process.memoryUsage().rss;
  for (let n = 0; n < 3000; n++) run?.tell('workspace:changed', 'x'.repeat(64_000));
  expect(process.memoryUsage().rss - before).toBeLessThan(50e6);
  await bench.end();
});
