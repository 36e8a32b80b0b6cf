import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { createPluginBench, type PluginBench } from '#test/plugin';
import { createSocketEvents } from '../../src/main/plugins/api/network/socket-events.ts';

let bench: PluginBench;
const start = (...options: Parameters<typeof createPluginBench>) => {
  bench = createPluginBench(...options);
  return bench;
};
afterEach(() => bench.end());

const tells = (word: string) => ({
  permissions: ['agent.tool.register'],
  onLoad: `await wexa.agent.registerTool({ name: 'tell', execute: () => ${JSON.stringify(word)} });`,
});

it('runs a plugin anew in place of its former run, however many ask for it at once', async () => {
  const { runtime, write, tool, contributions, news } = start();
  const path = write('a.one', tells('hello'));
  await Promise.all([1, 2, 3].map(() => runtime.loadFromPath(path).catch(() => {})));
  expect(runtime.listLoaded()).toHaveLength(1);
  expect(await tool('plugin_a_one_tell')).toBe('hello');

  await Promise.all([runtime.loadFromPath(path).catch(() => {}), runtime.unload('a.one')]);
  expect(runtime.listLoaded()).toEqual([]);
  expect(contributions.list('tools')).toEqual([]);
  expect(news).not.toContain('crash a.one');
});

it('takes back what a plugin has registered when its load hook fails', async () => {
  const { load, contributions, runtime } = start();
  const onLoad = `
    await wexa.commands.register({ id: 'half', run() {} });
    throw Object.assign(new Error('no key'), { code: 'NO_KEY' });`;
  await expect(load('a.one', { onLoad })).rejects.toMatchObject({
    errorCode: 'NO_KEY',
    message: 'no key',
  });
  expect(contributions.list('commands')).toEqual([]);
  expect(runtime.listLoaded()).toEqual([]);
});

it('takes a whole number of any length from a tool, but not into its schema', async () => {
  const { load, tool } = start();
  const plugin = (more: string) => ({
    permissions: ['agent.tool.register'],
    onLoad: `await wexa.agent.registerTool({ name: 'size', execute: () => 2n ** 64n, ${more} });`,
  });
  await load('a.one', plugin(''));
  expect(await tool('plugin_a_one_size')).toBe('18446744073709551616');
  for (const member of ['maximum: 2n ** 64n', 'parse() {}']) {
    await expect(load('a.one', plugin(`schema: { ${member} }`))).rejects.toThrow(
      'tool.schema must be JSON',
    );
  }
});

it('does not wait for what a plugin brings once the plugin is to end', async () => {
  const { runtime, write, contributions } = start({
    declared: [() => new Promise(() => {})],
  });
  const loading = runtime.loadFromPath(write('a.one', tells('x')));
  loading.catch(() => {});
  await vi.waitFor(() => expect(contributions.list('tools')).toHaveLength(1));
  await runtime.unload('a.one');
  await expect(loading).rejects.toMatchObject({ errorCode: 'PLUGIN_UNLOADED' });
  expect(contributions.list('tools')).toEqual([]);
});

it('keeps the process of a plugin from all that the gate does not see', async () => {
  const { load, tool, folder } = start();
  const secret = join(folder, 'secret');
  writeFileSync(secret, 'x');
  const visits = vi.fn();
  const server = createServer(visits).listen(0, '127.0.0.1');
  await new Promise((ready) => server.once('listening', ready));
  const { port } = server.address() as { port: number };
  await load('a.one', {
    permissions: ['agent.tool.register'],
    onLoad: `
      const tries = {
        read: () => require('fs').readFileSync(${JSON.stringify(secret)}),
        write: () => require('fs').writeFileSync(__dirname + '/new', 'x'),
        program: () => require('child_process').execFileSync('true'),
        thread: () => new (require('worker_threads').Worker)('', { eval: true }),
        native: () => process.dlopen({ exports: {} }, '/x.node'),
        network: () => fetch('http://127.0.0.1:${port}'),
        port: () => process.send('x'),
        signal: () => process.kill(process.ppid, 0),
        priority: () => require('os').setPriority(process.ppid, 0),
        debugger: () => process._debugProcess(process.ppid),
        // With it, the engine itself writes files.
        engine: () => require('v8').setFlagsFromString('--redirect-code-traces'),
        own: async () => {
          
          return require('fs').readFileSync(__filename);
        },
      };
      await wexa.agent.registerTool({ name: 'try', async execute() {
        const outcomes = {};
        for (const [name, run] of Object.entries(tries)) {
          outcomes[name] = await Promise.resolve().then(run).then(() => 'allowed', () => 'refused');
        }
        return outcomes;
      } });`,
  });
  expect(await tool('plugin_a_one_try')).toEqual({
    read: 'refused',
    write: 'refused',
    program: 'refused',
    thread: 'refused',
    native: 'refused',
    network: 'refused',
    port: 'refused',
    signal: 'refused',
    priority: 'refused',
    debugger: 'refused',
    engine: 'refused',
    own: 'allowed',
  });
  expect(visits).not.toHaveBeenCalled();
  server.close();
});

it('hears of an event in all its listeners, also after one that fails or adds another', async () => {
  const lines: unknown[] = [];
  const { load, runtime } = start({
    audit: ({ api, level, message }) =>
      api.startsWith('plugin.') && message && lines.push([api, level, message]),
  });
  const onLoad = `
    const event = 'session:turnEnded';
    wexa.events.on(event, () => { throw new Error('too late'); });
    wexa.events.on(event, function again() { wexa.events.on(event, () => again()); });
    wexa.events.on(event, ({ reason }) => console.log(reason));`;
  await load('a.one', { onLoad });
  runtime.getLoaded('a.one')?.tell('session:turnEnded', { reason: 'done' });
  await vi.waitFor(() =>
    expect(lines).toEqual([
      ['plugin.log', 'warn', 'event handler failed for session:turnEnded: too late'],
      ['plugin.stdio', 'info', 'done'],
    ]),
  );
});

it('hears of a message on the bus that comes with the answer to its subscription', async () => {
  const { load } = start({
    api: {
      'bus.subscribe'({ run }) {
        const message = { topic: 'tides', from: 'a.two', payload: 'high', at: '' };
        queueMicrotask(() => run.deliver('first', message));
        return { subscriptionId: 'first' };
      },
    },
  });
  const onLoad = `
    let hear;
    const heard = new Promise((resolve) => { hear = resolve; });
    const subscribing = wexa.bus.subscribe('tides', ({ payload }) => hear(payload));
    // Both are there when it reads on.
    for (const end = Date.now() + 300; Date.now() < end; );
    await subscribing;
    if (await heard !== 'high') throw new Error('something else');`;
  await load('a.one', { permissions: ['bus.subscribe'], onLoad });
});

it('lets a plugin answer that is slow with what its web socket brings', async () => {
  const { load, runtime, tool } = start();
  const onLoad = `
    let heard = 0;
    wexa.events.on('net:websocket:message', () => {
      heard += 1;
      for (const end = performance.now() + 0.5; performance.now() < end; );
    });
    await wexa.agent.registerTool({ name: 'heard', execute: () => heard });`;
  await load('a.slow', { permissions: ['agent.tool.register'], onLoad });
  const run = runtime.getLoaded('a.slow');
  const events = run && createSocketEvents(run, () => {});
  for (let n = 0; n < 20_000; n += 1) events?.tell('net:websocket:message', { data: `${n}` });
  expect(await tool('plugin_a_slow_heard')).toBeLessThan(7000);
});

it('runs resident services, also after a crash, until the plugin is ended', async () => {
  const { load, run, runtime, news } = start();
  const onLoad = `
    wexa.services.register({ id: 'watch', start() {}, stop: () => wexa.commands.register({ id: 'stopped', run() {} }) });
    wexa.services.register({ id: 'poll', start() { throw new Error('no network'); } });
    await wexa.commands.register({ id: 'sink', run: () => process.exit(3) });`;
  const services = [{ id: 'watch', label: 'Watcher' }, { id: 'poll' }, { id: 'lost' }];
  await load('a.one', { onLoad, permissions: ['background.service'], contributes: { services } });
  const states = () =>
    runtime
      .getServiceStates()
      .map(({ serviceId, state, message = '' }) => [serviceId, state, message]);
  const running = [
    ['lost', 'failed', 'service not registered: lost'],
    ['poll', 'failed', 'no network'],
    ['watch', 'running', ''],
  ];
  await vi.waitFor(() => expect(states()).toEqual(running));

  await expect(run('sink')).rejects.toMatchObject({ errorCode: 'PLUGIN_CRASHED' });
  expect(news).toContain('crash a.one');
  expect(states()[2]).toEqual(['watch', 'failed', 'plugin host process exited (exit code 3)']);
  await vi.waitFor(() => expect(states()).toEqual(running));
  expect(runtime.getServiceStates()[2]?.restarts).toBe(1);

  await run('sink').catch(() => {});
  await runtime.unload('a.one');
  await new Promise((over) => setTimeout(over, 2500));
  expect(runtime.listLoaded()).toEqual([]);
});

it('ends a plugin that loops as fast as any other that takes its time, whatever it has running', async () => {
  const { load, run, runtime, news } = start({ limits: { unloadMs: 200 } });
  const names = ['one', 'two', 'three'];
  const register = names.map((id) => `wexa.services.register({ id: '${id}', start() {} });`);
  const services = names.map((id) => ({ id }));
  const onLoad = `${register.join('')}
    await wexa.commands.register({ id: 'loop', run: () => void setTimeout(() => { for (;;); }) });`;
  await load('a.one', { onLoad, permissions: ['background.service'], contributes: { services } });
  await vi.waitFor(() => expect(news).toContain('three running'));
  await run('loop');
  await new Promise((over) => setTimeout(over, 100));
  const from = performance.now();
  await runtime.unload('a.one');
  // The stop of a single service could take five seconds.
  expect(performance.now() - from).toBeLessThan(4000);
  await vi.waitFor(() => expect(runtime.getServiceStates()).toEqual([]));
});

it('tells the author where a command or a line of the log came from', async () => {
  const lines: unknown[] = [];
  const { load, run } = start({ audit: ({ message }) => lines.push(message) });
  const module = `module.exports = { onLoad: () => wexa.commands.register({ id: 'look', run() {
    console.error(new Error('here').stack);
    return undefined.toFixed();
  } }) };`;
  await load('a.one', { module });
  await expect(run('look')).rejects.toThrow(/reading 'toFixed'\) \(main\.js:3\)/);
  await vi.waitFor(() => expect(lines.join('\n')).toMatch(/at Object\.run \(main\.js:2:19\)/));
});

describe('a plugin under development', () => {
  it('runs anew at once after a save, with what was accepted and no more', async () => {
    const { runtime, write, tool, news } = start();
    const path = write('a.one', {
      ...tells('old'),
      permissions: ['agent.tool.register', 'notify'],
    });
    const loadedAt = performance.now();
    await runtime.loadFromPath(path, ['agent.tool.register'], { development: true });

    const savedAt = performance.now();
    const usual = savedAt - loadedAt;
    write('a.one', { ...tells('new'), permissions: ['agent.tool.register', 'notify'] });
    await vi.waitFor(() => expect(news).toContain('reloaded a.one'), {
      interval: 10,
    });
    expect(performance.now() - savedAt).toBeLessThan(1000 + 3 * usual);
    expect(await tool('plugin_a_one_tell')).toBe('new');
    expect([...(runtime.getLoaded('a.one')?.permissions ?? [])]).toEqual(['agent.tool.register']);

    news.length = 0;
    write('a.one', {
      ...tells('greedy'),
      permissions: ['agent.tool.register', 'net.fetch'],
    });
    await vi.waitFor(() => expect(news.join()).toContain('manifest now requests net.fetch;'));
    expect(await tool('plugin_a_one_tell')).toBe('new');
  });

  it('is not loaded with a link that leads out of its folder', async () => {
    const { runtime, write, folder } = start();
    const path = write('a.one', {});
    const load = () => runtime.loadFromPath(path, undefined, { development: true });
    mkdirSync(join(path, 'node_modules/deep'), { recursive: true });
    symlinkSync('../../main.js', join(path, 'node_modules/deep/own'));
    // So some editors note that a file is being changed.
    symlinkSync('me@machine.4711:1735830000', join(path, '.#main.js'));
    await load();
    const link = join(path, 'node_modules/deep/out');
    for (const target of [folder, join(folder, 'not there yet')]) {
      symlinkSync(target, link);
      await expect(load()).rejects.toThrow("out of the plugin's folder: node_modules/deep/out");
      rmSync(link);
    }
  });

  it.runIf(existsSync('/dev/zero'))('may have no manifest without an end', async () => {
    const { runtime, write } = start();
    const path = write('a.one', {});
    rmSync(join(path, 'manifest.json'));
    symlinkSync('/dev/zero', join(path, 'manifest.json'));
    await expect(runtime.loadFromPath(path, undefined, { development: true })).rejects.toThrow();
  });

  it('has the newest code also when that was saved while it started', async () => {
    const { runtime, write, tool, contributions } = start();
    const path = write('a.one', tells('old'));
    const loading = runtime.loadFromPath(path, undefined, { development: true });
    await vi.waitFor(() => expect(contributions.list('tools')).toHaveLength(1), { interval: 1 });
    write('a.one', tells('new'));
    await loading;
    await vi.waitFor(async () => expect(await tool('plugin_a_one_tell')).toBe('new'));
  });

  it('comes back with the next save after a mistake', async () => {
    const { runtime, write, tool, news } = start();
    const path = write('a.one', tells('old'));
    await runtime.loadFromPath(path, undefined, { development: true });
    write('a.one', { module: 'module.exports = {\n  onLoad() {' });
    await vi.waitFor(() => expect(news.join()).toMatch(/not reloaded: .*\(main\.js:2\)/));
    expect(runtime.listLoaded()).toEqual([]);
    write('a.one', tells('new'));
    await vi.waitFor(() => expect(news).toContain('reloaded a.one'));
    expect(await tool('plugin_a_one_tell')).toBe('new');
    rmSync(path, { recursive: true });
  });
});
