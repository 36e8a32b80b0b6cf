/*
 * Assembles the plugin side of the main process: the surfaces, the handlers plugins may call, the
 * runtime that runs them, the list of installed plugins and their start. Calls from plugins go
 * through `api` to the handlers, while application events travel the other way to the running
 * processes and their pages. The parts refer to one another in a circle, so callbacks name
 * `plugins` and `installed` before these are declared and may run only after `composePlugins` has
 * reached them. Listeners are attached once the runtime exists, because they go through its loaded
 * plugins.
 */
import { join } from 'node:path';
import type { SessionLaunchRuntime } from '#main/agent';
import type { Contributions } from '#main/contributions';
import {
  type Backends,
  type Ends,
  type MainEvents,
  type MainProcessState,
  type SendToRenderer,
  type SessionProjects,
  showInFolder,
} from '#main/core';
import type { Logger } from '#main/log';
import { createMcpServerClient } from '#main/mcp';
import type { Network } from '#main/network';
import {
  createAgentExtensionRegistration,
  createBusHandlers,
  createConsent,
  createInstalledPlugins,
  createMcpServerRegistration,
  createModelHandlers,
  createNetworkHandlers,
  createPluginFiles,
  createPluginRuntime,
  createPluginStart,
  createRegistrationHandlers,
  createSessionHandlers,
  createSkillRegistration,
  createSpeechHandlers,
  type Dock,
  type InstalledPlugins,
  type LoadedPlugin,
  type PluginRuntime,
  type PluginRuntimeServices,
  type PluginStart,
} from '#main/plugins';
import { createOneShot } from '#main/prompts';
import { createFileOpener } from '#main/workspace';
import type { Shell } from '#platform';
import { resolveLocale } from '#shared/locales';
import { BROWSER_PLUGIN_ID, type PluginEvent } from '#shared/plugins';
import { textsIn } from '#shared/translations';
import { atIntervals } from './at-intervals.ts';
import type { CurrentWorkspace } from './current-workspace.ts';
import {
  composePluginDesktop,
  type PluginDesktop,
  type PluginDesktopOptions,
} from './plugin-desktop.ts';
import { composePluginSurfaces, type PluginSurfaces } from './plugin-surfaces.ts';

/**
 * The three omitted members are made inside `composePlugins` and added when the options are passed
 * on.
 */
export interface PluginsOptions extends Omit<PluginDesktopOptions, 'audit' | 'consent' | 'panels'> {
  shell: Shell;
  /** The program that runs a plugin. */
  hostEntry: string;
  /** The script that gives its pages their bridge. */
  bridgePath: string;
  /** Shows the views of plugins. */
  dock: Dock;
  dataDir: string;
  logger: Pick<Logger, 'app'>;
  backends: Backends;
  launch: Pick<SessionLaunchRuntime, 'resolveChatModel'>;
  network: Pick<Network, 'pluginDispatcher'>;
  workspace: Pick<CurrentWorkspace, 'groups' | 'rememberPluginScopes' | 'workspacePathFor'>;
  sessionProjects: Pick<SessionProjects, 'of'>;
  state: MainProcessState;
  ends: Ends;
  sendToRenderer: SendToRenderer;
  /** The runtime enters here what each plugin adds, and takes it out when the plugin ends. */
  contributions: Contributions;
  /** Plugins hear of these as the page does. */
  events: Pick<
    MainEvents,
    | 'plugins'
    | 'sessions'
    | 'workspace'
    | 'appearance'
    | 'browser'
    | 'turns'
    | 'models'
    | 'mainWindow'
  >;
}

/** A program that dies again within this time stays away for the rest of it, unless somebody wants it. */
const CRASH_PAUSE_MS = 60_000;

/** Hands plugins what they may work with. The runtime is made last, so all of that is there. */
export function composePlugins(options: PluginsOptions): {
  plugins: PluginRuntime;
  pluginDesktop: PluginDesktop;
  surfaces: PluginSurfaces;
  installed: InstalledPlugins;
  pluginStart: PluginStart;
} {
  const { shell, logger, state, ends, events, contributions, sendToRenderer, backends } = options;
  const { dataDir, workspace } = options;
  const { dialogs, system } = shell;
  // A function and not a fixed set of texts, so that each notice uses the locale in force when it
  // is shown.
  const texts = () => textsIn(resolveLocale(state.updaterLocale));
  const toast = (message: string) => sendToRenderer('toast', { message });

  // Takes the plugin's id out of the entry, so it stands beside the logged data and not inside it.
  const audit: PluginRuntimeServices['audit'] = ({ pluginId, ...data }) =>
    logger.app('plugin', 'info', 'plugin.api', { pluginId, data });

  const consent = createConsent({ dialogs, state });
  const files = createPluginFiles({
    projectOfSession: options.sessionProjects.of,
    currentProject: workspace.workspacePathFor,
    // Starts from the workspace that counts for this plugin, so two plugins can get different
    // project folders at the same moment.
    projectFolders: (pluginId) =>
      workspace.groups.projectFolderPaths(workspace.workspacePathFor(pluginId)),
    protectedFolders: [dataDir],
    writtenFilesFolder: join(dataDir, 'plugins', 'written'),
    consent,
    openFile: createFileOpener({ dialogs, system, state, dataDir }),
    showInFolder: (path) => showInFolder(system, path),
    trash: (path) => system.trashItem(path),
  });

  const surfaces = composePluginSurfaces({
    ...options,
    audit,
    // The pages need the runtime and the runtime is made further down, so the call is forwarded
    // through a closure. Passing `plugins.invokePanelBridge` directly would read `plugins` too
    // early and throw.
    invokePanelBridge: (call) => plugins.invokePanelBridge(call),
  });
  const { panels, views } = surfaces;
  // Before the plugins end: what closing pages still ask is answered.
  ends.add('withdrawing from the desktop', () => panels.closeAll());
  // Views and panels are closed under an earlier label than the one that ends the plugins, for the
  // reason given above.
  ends.add('withdrawing from the desktop', () => views.closeAll());

  // The spread comes first, so the consent, audit and panels made here are the ones used.
  const pluginDesktop = composePluginDesktop({ ...options, consent, audit, panels });
  // Handlers are merged by name, and a later group replaces an earlier one that uses the same
  // name. A new group has to be checked for such clashes.
  const api: PluginRuntimeServices['api'] = {
    ...pluginDesktop.handlers,
    ...createRegistrationHandlers({ contributions }),
    ...createSpeechHandlers({ contributions }),
    ...files.handlers,
    ...createBusHandlers(),
    ...createNetworkHandlers(options.network.pluginDispatcher),
    ...createSessionHandlers({ backends, events, getLocale: () => state.updaterLocale }),
    ...createModelHandlers({
      backends,
      resolveChatModel: options.launch.resolveChatModel,
      completeOneShot: createOneShot(),
    }),
  };
  const declared = [
    // The window waits for its theme, and servers can take seconds.
    ...pluginDesktop.declared,
    createSkillRegistration({ contributions, audit }),
    createAgentExtensionRegistration({ contributions, audit }),
    createMcpServerRegistration({
      contributions,
      audit,
      createClient: createMcpServerClient,
      readSettings: pluginDesktop.settings.read,
    }),
  ];

  // Restarting is left out if the browser plugin is running again by then. A failed restart is
  // swallowed, as the crash itself is already in the log.
  const bringBrowserBack = atIntervals(() => {
    if (plugins.getLoaded(BROWSER_PLUGIN_ID)?.state === 'running') return;
    void installed.settle('restart', BROWSER_PLUGIN_ID).catch(() => {});
  }, CRASH_PAUSE_MS);
  const plugins = createPluginRuntime({
    processes: shell.processes,
    hostEntry: options.hostEntry,
    dataDir,
    contributions,
    api,
    declared,
    registerDroppedFile: files.registerDroppedFile,
    audit,
    // The crash is logged in every case. For the browser, a true result from `bringBrowserBack`
    // ends the matter without a notice; otherwise its crash is reported like that of other
    // plugins. The fault is noted before the event goes out, so listeners that look it up find it.
    onPluginCrash({ pluginId, name, ...data }) {
      const code = 'PLUGIN_CRASHED';
      logger.app('plugin', 'error', 'plugin host process crashed', { pluginId, code, data });
      // To its users, the browser is a part of the application.
      if (pluginId === BROWSER_PLUGIN_ID && bringBrowserBack()) return;
      const message = texts().text('pluginNotice.crashed', { name });
      toast(message);
      installed.noteFault(pluginId, data.reason ? `${message} (${data.reason})` : message);
      events.plugins.emit({ reason: 'crash', pluginId });
    },
    // Views are closed in both cases. A panel is held only for a plugin with a development
    // approval, and `onPluginReloaded` later resumes or closes it; for others it is closed at
    // once, without waiting.
    onPluginUnload(run) {
      views.closePlugin(run);
      // Its author has saved a file, and goes on looking at the same window.
      if (plugins.devApproval(run.id)) panels.hold(run);
      else void panels.closePlugin(run);
    },
    // `state` is the service's own here and hides the application state of the same name.
    onServiceChange({ pluginId, serviceId, state, restarts }) {
      const data = { serviceId, state, restarts };
      logger.app('plugin', 'info', 'plugin.service', { pluginId, data });
      events.plugins.emit({ reason: 'service', pluginId });
    },
    // A panel held during the unload is settled here, so both outcomes have to pass through this
    // callback. `message` falls back to an empty text when none is given.
    onPluginReloaded({ pluginId, name, ok, message = '' }) {
      const data = { ok, message };
      const level = ok ? 'info' : 'error';
      logger.app('plugin', level, 'development plugin reloaded', { pluginId, data });
      const { text } = texts();
      toast(
        ok
          ? text('pluginNotice.reloaded', { name })
          : text('pluginNotice.reloadFailed', { name, message }),
      );
      // Asks the runtime what is loaded instead of going by `ok`, because a failed reload can
      // still leave a run whose panel must stay.
      const run = plugins.getLoaded(pluginId);
      // After a refusal the former run goes on, and its window with it.
      if (run) panels.resume(run);
      else void panels.close(pluginId);
      // Passing undefined after a success reports the change without a fault; after a failure the
      // message goes with it.
      installed.noteChange(pluginId, ok ? undefined : message);
      events.plugins.emit({ reason: 'reload', pluginId });
    },
  });
  ends.add('ending plugins', () => plugins.disposeAll());

  // The loaded plugins are listed anew for each event, so a plugin that started later is included
  // and an ended one is not.
  const broadcastEvent = (event: PluginEvent) => (payload: unknown) => {
    for (const run of plugins.listLoaded()) run.tell(event, payload);
  };
  // The plugin processes are told first, then the pages, with the same payload.
  const tellPagesToo = (event: PluginEvent) => (payload: unknown) => {
    broadcastEvent(event)(payload);
    surfaces.pages.tell(event, payload);
  };
  // Worked out for each run separately, since the workspace path depends on the plugin. That is
  // why this event doesn't use the two broadcasting helpers above.
  const tellWorkspace = (run: LoadedPlugin) => {
    const path = workspace.workspacePathFor(run.id);
    const info = workspace.groups.pluginWorkspaceInfo(path);
    run.tell('workspace:changed', info);
    surfaces.pages.tell('workspace:changed', info, run);
  };
  events.workspace.event(() => plugins.listLoaded().forEach(tellWorkspace));
  // Only a change of scope matters here, and only for the plugin it names; if that one is not
  // loaded, nothing is sent.
  events.plugins.event(({ reason, pluginId = '' }) => {
    const run = reason === 'scope' ? plugins.getLoaded(pluginId) : undefined;
    if (run) tellWorkspace(run);
  });
  events.appearance.event(tellPagesToo('appearance:changed'));
  events.turns.event(tellPagesToo('session:turnEnded'));
  // Goes to the plugin processes alone; pages get no event when a model changes.
  events.models.event(broadcastEvent('session:modelChanged'));
  // The browser's state goes only to plugins that may use the browser.
  events.browser.event((state) => {
    // Only pages are told, each call limited to one run. The permission is tested for every event,
    // not remembered.
    for (const run of plugins.listLoaded()) {
      if (run.permissions.has('browser.cdp')) surfaces.pages.tell('browser:state', state, run);
    }
  });
  const installed = createInstalledPlugins({
    backends,
    events,
    plugins,
    // Every listing refreshes two things: the scopes the workspace judges plugins by, and the
    // theme that is expected from them.
    onListed(rows) {
      workspace.rememberPluginScopes(rows);
      pluginDesktop.themeInUse.expect(rows);
    },
  });
  const pluginStart = createPluginStart({
    logger,
    installed,
    // The expected theme is settled before the `start` event, so listeners find that decided. The
    // launcher window is prepared only if a loaded plugin declares a panel; without one it would
    // be built for nothing.
    onStarted() {
      pluginDesktop.themeInUse.settle();
      const hasPanels = plugins.listLoaded().some(({ manifest }) => manifest.ui?.panel);
      if (hasPanels) options.desktopShell.prewarmPluginLauncher();
      events.plugins.emit({ reason: 'start' });
    },
  });
  return { plugins, pluginDesktop, surfaces, installed, pluginStart };
}
