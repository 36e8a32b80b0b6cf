import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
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
    process.removeAllListeners('disconnect'); setInterval(() => {}, 1000);`,
};

const alive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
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
    await bench.load('a.bad', {
      permissions,
      onLoad: `${tool} setTimeout(() => { ${deed} }, 50);`,
    });
    const pid = Number(await bench.tool('plugin_a_bad_ping'));

    // Others may use the machine for a moment; what the plugin costs would stay.
    await vi.waitFor(async () => expect(await usualTime(bench)).toBeLessThan(before * 3 + 15));
    expect(lines.length).toBeLessThan(500);
    expect(bench.contributions.list('commands').length).toBeLessThan(1000);

    await bench.runtime.unload('a.bad');
    await vi.waitFor(() => expect(alive(pid)).toBe(false));
    await bench.end();
  },
);

/** Functions for code that goes around its own side of the channel, which is this file. */
const WRITE_ITSELF = `
  const { writeSync } = require('node:fs');
  const write = (bytes) => {
    for (let from = 0; from < bytes.length; ) {
      try { from += writeSync(3, bytes, from); } catch (error) { if (error.code !== 'EAGAIN') throw error; }
    }
  };
  const frame = (bytes, size = bytes.length) => {
    const head = Buffer.alloc(4);
    head.writeUInt32BE(size);
    return Buffer.concat([head, bytes]);
  };
  const { serialize } = require('node:v8');
  const call = (...args) => frame(serialize({ t: 'call', id: 'x', api: 'app.getVersion', args }));
  const holes = (length) => Object.assign([], { length });
  // A set of so many values, made of the bytes of one.
  const many = (value, times) => {
    const one = serialize(value).subarray(2);
    const [start, end] = [serialize(0).subarray(0, 2), Buffer.from(',')];
    return frame(Buffer.concat([start, Buffer.from("'"), Buffer.alloc(one.length * times, one), end]));
  };
  const doubled = () => { let x = []; for (let n = 0; n < 40; n++) x = [x, x]; return x; };`;

it.each([
  ['something unreadable', `write(frame(Buffer.from('what?')));`],
  [
    'a message without an end',
    'write(frame(Buffer.alloc(0), 4e9)); for (;;) write(Buffer.alloc(1e6));',
  ],
  [
    'more than it may',
    `const line = frame(serialize({ t: 'log', level: 'info', message: '' }));
    for (;;) write(Buffer.concat(Array(1000).fill(line)));`,
  ],
  [
    'what only the runtime says to itself',
    `const line = frame(serialize({ cmd: 'NODE_HANDLE_ACK' }));
    for (;;) write(Buffer.concat(Array(1000).fill(line)));`,
  ],
  ['a list of empty places', 'write(call(holes(4294967295)));'],
  ['many short lists of empty places', 'write(many(holes(1000), 2e6));'],
  ['nine million objects', 'write(many(new Map(), 9e6));'],
  ['a list that holds itself many times over', 'write(call(doubled()));'],
])('ends a plugin that writes %s to the application', async (_, deed) => {
  const bench = createPluginBench();
  await bench.load('a.bad', { onLoad: `${WRITE_ITSELF} setTimeout(() => { ${deed} }, 50);` });
  const delay = monitorEventLoopDelay();
  delay.enable();
  await vi.waitFor(() => expect(bench.news).toContain('crash a.bad'));
  // Others may use the machine; what such a message costs is more.
  expect(delay.max / 1e6).toBeLessThan(5000);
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
