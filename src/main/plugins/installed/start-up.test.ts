/*
 * Tests the order in which plugins are listed, loaded and reported at start. createPluginStart and
 * createInstalledPlugins are the real ones, on top of a fake host and a fake runtime. The runtime,
 * the logger and the callbacks all write into one log, so a test can compare order as well as
 * content.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createMainEvents } from '#main/core';
import type { Logger } from '#main/log';
import type { InstalledPluginRecord } from '#shared/host';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createInstalledPlugins } from './installed.ts';
import { createPluginStart } from './start-up.ts';

function setUp(loadFromPath: (path: string) => Promise<never>) {
  const log: string[] = [];
  // Four rows are listed, but only a and b can be loaded: off is disabled and lost has no path.
  const plugins: InstalledPluginRecord[] = [
    { id: 'a', enabled: true, path: '/a', permissions: ['x'] },
    { id: 'off', enabled: false, path: '/off' },
    { id: 'lost', enabled: true },
    { id: 'b', enabled: true, path: '/b', source: 'dev' },
  ];
  const host = createFakeHost({ 'plugins.list': { plugins } });
  const logger: Pick<Logger, 'app'> = {
    app: (_category, level, message) => log.push(`${level}: ${message}`),
  };
  const installed = createInstalledPlugins({
    backends: fakeBackends(() => host),
    events: createMainEvents(),
    onListed: (rows) => log.push(`${rows.length} listed`),
    plugins: {
      getLoaded: () => undefined,
      unload: async () => {},
      loadFromPath(path, granted, options) {
        // The row of b names no permissions, so it is loaded with an empty list, which prints as
        // nothing and leaves two spaces in its line.
        log.push(`${path} ${granted} ${options?.development}`);
        return loadFromPath(path);
      },
    },
  });
  const onStarted = () => log.push('all there');
  const start = createPluginStart({ logger, installed, onStarted });
  return { start, log };
}

it('loads the plugins that are enabled once the window stands, whatever is wrong with one', async () => {
  const { start, log } = setUp(async (path) => {
    if (path === '/a') throw new Error('broken');
    return undefined as never;
  });
  await start.list();
  expect(log).toEqual(['4 listed']);
  start.begin();
  // The first call has already taken the waiting rows, so this one must load nothing a second
  // time.
  start.begin();
  await vi.waitFor(() => expect(log).toContain('all there'));
  expect(log.slice(1, 3)).toEqual(['/a x false', '/b  true']);
  expect(log.slice(3).sort()).toEqual([
    'all there',
    'error: plugin restore failed',
    'info: plugin restored',
  ]);
});

it('starts them for a turn that comes before, and holds it up for a second at most', async () => {
  // These loads never end, so only the time limit can complete ready.
  const { start, log } = setUp(() => new Promise(() => {}));
  await start.list();
  // Switched on before ready is called, so that its limit of 1000 ms runs on the fake clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const isReady = vi.fn();
  void start.ready().then(isReady);
  await vi.advanceTimersByTimeAsync(1000);
  expect(log).toContain('/b  true');
  expect(isReady).toHaveBeenCalled();
});
