/*
 * Connects the plugin and market requests to host-core, which keeps the list, and to
 * InstalledPlugins, which makes the running plugins agree with it. Taking in a local plugin needs
 * two requests: the first picks a path and returns a review of the access, the second brings the
 * path and the granted permissions and does the work. Requests that change which code runs end in
 * settle or update, which read the list anew, start or end plugins and announce the change. Scope
 * and auto-update changes start nothing.
 */
import { stat } from 'node:fs/promises';
import type { Backends, IpcRegistrar, MainEvents } from '#main/core';
import type { Logger } from '#main/log';
import { CodedError } from '#shared/errors';
import type { InstalledPluginRecord } from '#shared/host';
import type { PluginAccessReview } from '#shared/ipc';
import { scaffold } from '../packages/scaffold.ts';
import { isTemplateName } from '../packages/templates/features.ts';
import type { PluginRuntime } from '../process/runtime.ts';
import type { InstalledPlugins } from './installed.ts';
import { createPluginPicker, type PluginPickerOptions } from './picker.ts';
import { addedAccess, reviewFolder } from './reviews.ts';

export interface InstalledPluginIpcOptions extends PluginPickerOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  backends: Pick<Backends, 'host'>;
  logger: Pick<Logger, 'app'>;
  events: Pick<MainEvents, 'plugins'>;
  installed: InstalledPlugins;
  plugins: Pick<PluginRuntime, 'unload' | 'devApproval'>;
}

/**
 * The canceled field tells the two kinds of answer apart, so check it before reading review.
 */
const CANCELED = { canceled: true } as const;
const reviewed = (review: PluginAccessReview) => ({ canceled: false, review }) as const;

/** Registers the requests by which the user takes plugins in, changes them and takes them out. */
export function registerInstalledPluginIpc(options: InstalledPluginIpcOptions): void {
  const { registrar, backends, events, installed, plugins } = options;
  const { host } = backends;
  const log = (message: string, pluginId: string, data?: object) =>
    options.logger.app('plugin', 'info', message, { pluginId, data });
  const { settle } = installed;
  const pick = createPluginPicker(options);

  // Reads the list anew instead of relying on an earlier one. A row without a path is treated like
  // a missing one, so callers can count on path being there.
  async function requireFolder(
    pluginId: string,
  ): Promise<InstalledPluginRecord & { path: string }> {
    const row = (await installed.list()).find(({ id }) => id === pluginId);
    if (row?.path) return { ...row, path: row.path };
    throw new CodedError('PLUGIN_NOT_FOUND', `plugin ${pluginId} is not installed`);
  }

  // host-core makes this review, for folders and package files alike, whereas reviewFolder reads
  // the manifest from a folder itself.
  async function reviewInstall(path: string) {
    const { review } = await host().call('plugins.review', { path });
    return reviewed({ ...review, kind: 'install', path });
  }

  /** Ends a plugin, and then changes the list. If host-core refuses the change, the plugin runs again. */
  async function endBefore<Answer>(reason: string, id: string, change: () => Promise<Answer>) {
    // Unloading is awaited first, so the plugin has been ended before host-core is asked to change
    // or remove it.
    await plugins.unload(id);
    try {
      return await change();
    } finally {
      // Runs after success and refusal alike. After a refusal, a plugin that was enabled is still
      // listed so, and settle starts it again; after a success, settle finds it off or gone and
      // leaves it ended.
      await settle(reason, id);
    }
  }

  registrar.handle('pluginLoadDev', async () => {
    const path = await pick('plugins.loadDev', { choose: 'folder' });
    return path ? reviewed(reviewFolder(path)) : CANCELED;
  });
  registrar.handle('pluginLoadDevConfirm', async ({ path, grantedPermissions }) => ({
    plugin: await installed.loadDev(path, 'loadDev', grantedPermissions),
  }));

  registrar.handle('pluginCreateFromTemplate', async ({ template }) => {
    // Checked before the dialog, so an unknown name fails without asking the user for a folder.
    if (!isTemplateName(template)) throw new Error(`unknown plugin template: ${template}`);
    const title = 'plugins.newFromTemplateTitle';
    const dir = await pick(title, { choose: 'folder', createFolder: true });
    if (!dir) return CANCELED;
    const { id, name, files } = await scaffold({ dir, template });
    // The files are written, but nothing runs yet: the answer carries the same review as
    // pluginLoadDev, for pluginLoadDevConfirm to follow with this dir as its path.
    return { id, name, dir, files, ...reviewed(reviewFolder(dir)) };
  });

  registrar.handle('pluginInstallFromPath', async () => {
    const path = await pick('plugins.installPackage', { choose: 'folder' });
    return path ? reviewInstall(path) : CANCELED;
  });
  registrar.handle('pluginInstallFromPackage', async () => {
    const filters = [{ name: 'Wexa Plugin', extensions: ['wexaplug', 'zip'] }];
    const path = await pick('plugins.installPackage', { choose: 'file', filters });
    return path ? reviewInstall(path) : CANCELED;
  });
  registrar.handle('pluginInstallConfirm', async ({ path, grantedPermissions }) => {
    // The confirmation carries only a path, not which of the two dialogs it came from, so the kind
    // is read from the disk.
    const isFolder = (await stat(path)).isDirectory();
    const answer = await host().call(
      isFolder ? 'plugins.installFromPath' : 'plugins.installFromPackage',
      { path, enable: true, grantedPermissions },
    );
    await settle('install', answer.result.plugin.id);
    return answer;
  });

  registrar.handle('pluginReload', async (id) => {
    const plugin = await requireFolder(id);
    // Only a plugin under development is compared with what was accepted. If x was accepted and
    // its manifest now asks for x and y, added has y, and the answer is a review instead of a
    // reload. This request then leaves the running code alone; pluginReloadConfirm does the
    // reload.
    const added = plugin.source === 'dev' ? addedAccess(plugin, plugins) : [];
    if (added.length > 0) return { plugin, review: reviewFolder(plugin.path, 'reload', added) };
    // Reloading a plugin that is off switches it on.
    if (!plugin.enabled) await host().call('plugins.enable', { id });
    await settle('reload', id);
    return { plugin };
  });
  registrar.handle('pluginReloadConfirm', async ({ id, grantedPermissions }) => {
    const { path } = await requireFolder(id);
    return { plugin: await installed.loadDev(path, 'reload', grantedPermissions) };
  });

  registrar.handle('pluginEnable', async (id) => {
    // The list changes first here, the reverse of disabling, because settle starts only what is
    // listed as enabled.
    const answer = await host().call('plugins.enable', { id });
    await settle('enable', id);
    log('plugin enabled', id);
    return answer;
  });
  registrar.handle('pluginDisable', async (id) => {
    const answer = await endBefore('disable', id, () => host().call('plugins.disable', { id }));
    log('plugin disabled', id);
    return answer;
  });
  registrar.handle('pluginUninstall', async (id) => {
    const answer = await endBefore('uninstall', id, () => host().call('plugins.uninstall', { id }));
    log('plugin uninstalled', id);
    return answer;
  });

  registrar.handle('pluginSetAutoUpdate', (change) => host().call('plugins.setAutoUpdate', change));
  registrar.handle('pluginSetScope', async (change) => {
    const answer = await host().call('plugins.setScope', change);
    // Contributions are filtered by project at each use, so nothing has to start anew.
    await installed.list();
    const { mode, projects = [] } = change.scope;
    log('plugin scope changed', change.id, { mode, projects: projects.length });
    // settle is not used here, so the event has to be sent separately for the page to read the
    // list again.
    events.plugins.emit({ reason: 'scope', pluginId: change.id });
    return answer;
  });

  // The default applies when the request comes without arguments or without the field: force is
  // then true.
  registrar.handle('marketRefresh', ({ force = true } = {}) =>
    host().call('market.refresh', { force }),
  );
  registrar.handle('marketSearch', ({ query = '', category = '' } = {}) =>
    host().call('market.search', { query, category }),
  );
  registrar.handle('marketGetDetail', (id) => host().call('market.getDetail', { id }));
  registrar.handle('marketCancelInstall', (request) =>
    host().call('market.cancelInstall', request),
  );
  registrar.handle('marketInstall', async (request) => {
    const answer = await host().call('market.install', request);
    await settle('market.install', answer.result.plugin.id);
    return answer;
  });
  registrar.handle('marketCheckUpdates', ({ refreshRemote = true } = {}) =>
    host().call('market.checkUpdates', { refreshRemote }),
  );
  // Without arguments, only plugins that are to update themselves are updated; onlyAuto false
  // takes in the others too.
  registrar.handle('marketApplyUpdates', ({ onlyAuto = true } = {}) =>
    installed.update({ onlyAuto }),
  );
}
