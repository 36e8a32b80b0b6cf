/*
 * Runs the restore against a fake host with three plugins and compares one shared log, which fixes
 * both what happens and in which order.
 */
import { expect, it } from 'vitest';
import type { PluginRow } from '#shared/host';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { restorePlugins } from './restore.ts';

it('loads the plugins that are enabled, whatever is wrong with one of them', async () => {
  const log: string[] = [];
  const plugins: PluginRow[] = [
    { id: 'a', enabled: true, path: '/a', permissions: ['x'] },
    { id: 'off', enabled: false, path: '/off' },
    { id: 'b', enabled: true, path: '/b', source: 'dev' },
  ];
  const host = createFakeHost({ 'plugins.list': { plugins } });
  await restorePlugins({
    backends: fakeBackends(() => host),
    logger: { app: (_category, level, message) => log.push(`${level}: ${message}`) },
    onListed: (rows) => log.push(`${rows.length} listed`),
    plugins: {
      async loadFromPath(path, permissions, { development }) {
        log.push(`${path} ${permissions} ${development}`);
        // Thrown after the call was logged, so the log shows the attempt, then the error, and that
        // the next plugin is still loaded.
        if (path === '/a') throw new Error('broken');
      },
      watchDevPlugin: (id) => log.push(`watch ${id}`),
    },
  });
  // "/b  true" has two spaces because missing permissions become an empty list, which prints as
  // nothing.
  expect(log).toEqual([
    ...['3 listed', '/a x false', 'error: plugin restore failed'],
    ...['/b  true', 'watch b', 'info: plugin restored'],
  ]);
});
