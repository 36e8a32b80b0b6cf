/*
 * Tests that what runs agrees with the host's list after requests that fail or overlap. The real
 * request handlers and the real createInstalledPlugins work against a fake host and a small fake
 * runtime. A test sets the host's answers, invokes requests by name and then compares the running
 * set and, in one case, the announced changes.
 */
import { expect, it } from 'vitest';
import { createMainEvents } from '#main/core';
import { CodedError } from '#shared/errors';
import type { InstalledPluginRecord } from '#shared/host';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { createInstalledPlugins } from './installed.ts';
import { registerInstalledPluginIpc } from './requests.ts';

function setUp(load: (path: string) => Promise<void> = async () => {}) {
  // The host's list. Tests change these rows in place, and each plugins.list answer copies them,
  // so a row handed out earlier keeps its old state.
  const rows: InstalledPluginRecord[] = ['a', 'b'].map((id) => ({
    id,
    enabled: true,
    path: `/${id}`,
  }));
  const running = new Set(['a', 'b']);
  const heard: unknown[] = [];
  const host = createFakeHost({
    'plugins.list': () => ({ plugins: rows.map((row) => ({ ...row })) }),
  });
  const backends = fakeBackends(() => host);
  const events = createMainEvents();
  events.plugins.event((change) => heard.push(change));
  const plugins = {
    getLoaded: () => undefined,
    devApproval: () => null,
    async unload(id: string) {
      running.delete(id);
    },
    async loadFromPath(path: string) {
      // The old code ends before the new is loaded, so a load that throws leaves the plugin out of
      // running. The id is the path without its slash: /a gives a.
      running.delete(path.slice(1));
      await load(path);
      running.add(path.slice(1));
      return undefined as never;
    },
  };
  const logger = { app() {} };
  const installed = createInstalledPlugins({ backends, events, plugins, onListed() {} });
  const { registrar, invoke } = createRequests();
  const dialogs = { open: async () => ({ paths: [] }) };
  const state = { mainWindow: null, updaterLocale: 'en' };
  registerInstalledPluginIpc({
    registrar,
    backends,
    logger,
    events,
    installed,
    plugins,
    dialogs,
    state,
  });
  return { rows, running, heard, host, invoke };
}

it('runs a plugin on when host-core refuses to remove it', async () => {
  const { running, host, invoke } = setUp();
  // By the time of this refusal, a is already unloaded. It comes back only because the handler
  // then settles with the list, where a is still enabled.
  host.answers['plugins.uninstall'] = () => {
    throw new CodedError('CONFLICT', 'a comes with the application');
  };
  await expect(invoke('pluginUninstall', 'a')).rejects.toThrow('comes with');
  expect([...running].sort()).toEqual(['a', 'b']);
});

it('runs the new versions of all plugins, whichever fails, and says so at the end', async () => {
  const { running, heard, host, invoke, rows } = setUp(async (path) => {
    if (path === '/a') throw new Error('it fell over');
  });
  const results = rows.map((plugin) => ({ plugin }));
  host.answers['market.applyUpdates'] = { results, waiting: [], failed: [] };
  expect(await invoke('marketApplyUpdates')).toMatchObject({
    results,
    failed: [{ id: 'a', error: 'it fell over' }],
  });
  expect([...running]).toEqual(['b']);
  // One event stands for the whole update, although two plugins were started anew and one failed.
  expect(heard).toEqual([{ reason: 'market.applyUpdates' }]);
});

it('leaves a plugin off that was switched off while it was being switched on', async () => {
  const { running, rows, host, invoke } = setUp();
  const [plugin] = rows as [InstalledPluginRecord];
  const set = (enabled: boolean) => () => {
    plugin.enabled = enabled;
    return { plugin };
  };
  host.answers['plugins.enable'] = set(true);
  host.answers['plugins.disable'] = set(false);
  // Both handlers start before either is done, so their loads and unloads can overlap. The row
  // ends with enabled false, so only b may be left.
  await Promise.all([invoke('pluginEnable', 'a'), invoke('pluginDisable', 'a')]);
  expect([...running]).toEqual(['b']);
});
