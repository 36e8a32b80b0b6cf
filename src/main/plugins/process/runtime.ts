import { realpath } from 'node:fs/promises';
import process from 'node:process';
import type { Contributions } from '#main/contributions';
import { createInOrder, inTime, minimalChildEnv } from '#main/core';
import type { UtilityProcesses } from '#platform';
import { messageOf, stableCode } from '#shared/errors';
import type { PluginServiceState } from '#shared/ipc';
import {
  PLUGIN_HOOK_TIMEOUT_MS,
  PLUGIN_SHUTDOWN_HOOK_TIMEOUT_MS,
  type PluginFsAccess,
  type PluginManifest,
  pluginFolderName,
  resolveFsAccess,
} from '#shared/plugins';
import { untilAborted } from '#shared/waiting';
import type { Audit } from '../api/audit.ts';
import { createGate } from '../api/gate.ts';
import type { Handlers } from '../api/handler.ts';
import { createPluginToolInvocations } from '../api/invocations.ts';
import { createPageCalls, type PageCallOptions, type PageCalls } from '../api/page-calls.ts';
import { requestedBeyond } from './approval.ts';
import { createCrashRestarts } from './crash-restarts.ts';
import { createDevPluginWatcher } from './dev-plugin-watcher.ts';
import { describeExit } from './exit-code.ts';
import {
  assertMainModule,
  assertNoWayOut,
  preparePluginDataDir,
  readManifest,
  readRawManifest,
  shareFolder,
} from './folders.ts';
import type { LoadedPlugin, PluginCrash } from './loaded-plugin.ts';
import { PluginProcess, type ProcessEnd } from './plugin-process.ts';
import { createServices } from './services.ts';

/** The last review of a plugin under development. */
export interface DevPluginRecord {
  path: string;
  /** The permissions that the user has allowed. */
  permissions: readonly string[];
  /** All that it asked for, also what was declined. */
  manifest: PluginManifest;
}

/**
 * Runs plugins, each in a process of its own, and enters what they add in `#main/contributions`.
 */
export interface PluginRuntime {
  /**
   * Starts the plugin in a folder, in place of a run that there is. Without a list, it is granted
   * all that its manifest asks for. Done when its commands and tools are there. One under
   * development is loaded again whenever its files change, also when it could not be loaded so far.
   */
  loadFromPath(
    path: string,
    granted?: readonly string[],
    options?: { development?: boolean },
  ): Promise<PluginManifest>;
  /** Ends a plugin, also one that waits for its next start after a crash. Never fails. */
  unload(pluginId: string): Promise<void>;
  /** The current run of a plugin. */
  getLoaded(pluginId: string): LoadedPlugin | undefined;
  listLoaded(): readonly LoadedPlugin[];

  /** The access allowed at the last review; null for plugins that are not under development. */
  devApproval(pluginId: string): DevPluginRecord | null;

  /** Answers a call of a plugin's page: by the application, or by the plugin's own code. */
  invokePanelBridge: PageCalls;

  getServiceStates(): readonly PluginServiceState[];
  /** Cancels what the tools of plugins do for a session. */
  cancelSessionTools(sessionId: string, reason: string): void;
  /** Ends all plugins, within three seconds. */
  disposeAll(): Promise<void>;
}

/** How long plugins may take. */
export interface PluginLimits {
  loadMs?: number;
  unloadMs?: number;
}

export interface PluginRuntimeServices {
  processes: UtilityProcesses;
  /** The program that runs a plugin. */
  hostEntry: string;
  dataDir: string;
  contributions: Contributions;
  /** The calls that plugins can make, by name. */
  api: Handlers;
  /**
   * Each registers one kind of what manifests declare, in this order, once the plugin's load hook is
   * done. An entry that can't be taken is skipped and logged; the plugin runs without it.
   */
  declared: readonly ((run: LoadedPlugin) => Promise<void> | void)[];
  registerDroppedFile: PageCallOptions['registerDroppedFile'];
  audit: Audit;
  onPluginCrash(crash: PluginCrash): void;
  /** The run is over, and all that it had added is gone. Its pages have to go, too. */
  onPluginUnload(run: LoadedPlugin): void;
  onServiceChange(state: PluginServiceState): void;
  /** A changed plugin under development was loaded again, or could not be. */
  onPluginReloaded(outcome: {
    pluginId: string;
    name: string;
    ok: boolean;
    message?: string;
  }): void;
  limits?: PluginLimits;
}

/** In megabytes. Usual plugins need ten. */
const HEAP_LIMIT = 512;
/** How long a changed plugin waits for the start of its former code. */
const START_PATIENCE_MS = 500;
const PLUGIN_DISPOSE_ALL_TIMEOUT_MS = 3000;

/**
 * The permissions that the manifest asks for and the user has allowed; all of them without a list.
 */
function allowedOf({ permissions }: PluginFsAccess, granted: readonly string[] | undefined) {
  const allowed = granted && new Set(resolveFsAccess({ permissions: granted }).permissions);
  return permissions.filter((name) => !allowed || allowed.has(name));
}

export function createPluginRuntime(options: PluginRuntimeServices): PluginRuntime {
  const { contributions, dataDir, audit, limits = {} } = options;
  const invocations = createPluginToolInvocations();
  const dispatchHostCall = createGate({ api: options.api, invocations, audit });
  const services = createServices({ audit, onChange: options.onServiceChange });
  const { startServices, stopServices, getServiceStates } = services;
  const inTurn = createInOrder<string>();
  const loaded = new Map<string, PluginProcess>();
  const devPlugins = new Map<string, DevPluginRecord>();
  let isClosing = false;

  const restarts = createCrashRestarts({
    services,
    audit,
    load: ({ id, path, permissions, development }) =>
      inTurn(id, async () => {
        // The user has ended it, or loaded it, while the restart waited for its turn.
        if (loaded.has(id) || restarts.count(id) === 0) return;
        await start(readManifest(path), path, [...permissions], development);
      }),
  });
  const watch = createDevPluginWatcher({
    onChange: (pluginId) => void reloadDevPlugin(pluginId),
    onProblem: (pluginId, message) =>
      audit({ pluginId, api: 'plugin.watch.error', ok: false, message }),
  });

  function handleChildExit(run: PluginProcess, { code, reason, wasRunning }: ProcessEnd): void {
    const { id: pluginId, manifest } = run;
    const { exitCode, exitCodeHex, label } = describeExit(code);
    const exit = { exitCode, ...(exitCodeHex && { exitCodeHex }), ...(reason && { reason }) };
    audit({ pluginId, api: 'plugin.crash', ok: false, errorCode: 'PLUGIN_CRASHED', ...exit });
    options.onPluginCrash({ pluginId, name: manifest.name, ...exit });
    // A plugin that dies while it starts would only do so again.
    if (wasRunning) restarts.superviseCrash(run, label);
  }

  async function spawn(
    manifest: PluginManifest,
    folder: string,
    granted: readonly string[] | undefined,
    isDevelopment: boolean,
  ): Promise<PluginProcess> {
    const { id } = manifest;
    const access = resolveFsAccess(manifest);
    const path = await realpath(folder);
    const pluginData = await preparePluginDataDir(dataDir, id);
    const rival = [...loaded.keys()].find((other) => shareFolder(other, id));
    if (rival) throw new Error(`PLUGIN_INVALID: manifest.id is too much like ${rival}`);
    // No further wait up to the entry in `loaded`: others start at the same time.
    const child = options.processes.spawn(options.hostEntry, {
      serviceName: `wexa-plugin-${pluginFolderName(id)}`,
      env: {
        ...minimalChildEnv(),
        WEXA_PLUGIN_ID: id,
        NODE_ENV: process.env.NODE_ENV || 'production',
      },
      confinedTo: { read: [path], write: [pluginData] },
      heapLimit: HEAP_LIMIT,
    });
    const identity = {
      manifest,
      path,
      dataDir: pluginData,
      development: isDevelopment,
      fsPolicy: access.policy,
      permissions: new Set(allowedOf(access, granted)),
    };
    const run = new PluginProcess(identity, {
      process: child,
      dispatchHostCall,
      invocations,
      log: ({ id: pluginId }, line) => audit({ pluginId, ...line }),
      onCrash: handleChildExit,
    });
    loaded.set(id, run);
    run.ended.addEventListener('abort', () => {
      contributions.release(run);
      if (loaded.get(id) === run) loaded.delete(id);
      options.onPluginUnload(run);
    });
    return run;
  }

  /** Does not wait for a registration whose plugin has ended, and keeps nothing of it either. */
  async function registerDeclared(
    run: LoadedPlugin,
    register: PluginRuntimeServices['declared'][number],
  ) {
    const registering = Promise.resolve(register(run)).finally(() => {
      if (run.ended.aborted) contributions.release(run);
    });
    await untilAborted(registering, run.ended);
  }

  /** Runs a plugin in place of its former run. Call it in the plugin's turn. */
  async function start(
    manifest: PluginManifest,
    folder: string,
    granted: readonly string[] | undefined,
    isDevelopment: boolean,
  ): Promise<PluginManifest> {
    const { id: pluginId, name } = manifest;
    await end(pluginId);
    if (isClosing) throw new Error('PLUGIN_LOAD_FAILED: the application quits');
    const path = await realpath(folder);
    assertMainModule(path, manifest.main);
    if (isDevelopment) await assertNoWayOut(path);

    const run = await spawn(manifest, folder, granted, isDevelopment);
    try {
      await run.load(limits.loadMs);
      for (const register of options.declared) await registerDeclared(run, register);
      run.ended.throwIfAborted();
      run.noteStarted();
    } catch (error) {
      run.finish('Plugin unloaded');
      const errorCode = stableCode(error) ?? 'PLUGIN_LOAD_FAILED';
      audit({ pluginId, api: 'plugin.load.error', ok: false, errorCode });
      throw error;
    }
    contributions.add('plugins', run, { pluginId, name, path: run.path });
    audit({ pluginId, api: 'plugin.load.success', ok: true });
    void startServices(run, restarts.count(pluginId)).then(
      () => run.state === 'running' && restarts.scheduleHealthyReset(pluginId),
    );
    return manifest;
  }

  /**
   * Lets a plugin tidy up, as long as that may take in all, and ends its process. Call it in its
   * turn.
   */
  async function end(pluginId: string): Promise<void> {
    const run = loaded.get(pluginId);
    if (!run) return;
    run.beginEnd('Plugin unloaded');
    const tidying = stopServices(run).then(() => run.unload());
    await inTime(tidying, limits.unloadMs ?? PLUGIN_HOOK_TIMEOUT_MS);
    run.finish('Plugin unloaded');
    audit({ pluginId, api: 'plugin.unload', ok: true });
  }

  /** Stops waiting for a plugin that does not come up, so that the next one can start. */
  function giveUpStart(pluginId: string): void {
    const run = loaded.get(pluginId);
    if (run?.state === 'starting') run.finish('Plugin unloaded');
  }

  function forget(pluginId: string): void {
    restarts.cancel(pluginId);
    watch.remove(pluginId);
    devPlugins.delete(pluginId);
  }

  /** Loads a changed plugin again, unless it asks for more than it was allowed to ask for. */
  async function reloadDevPlugin(pluginId: string): Promise<void> {
    const approval = devPlugins.get(pluginId);
    if (!approval) return;
    const name = loaded.get(pluginId)?.manifest.name ?? pluginId;
    // A start that is under way may end by itself, unless it hangs over the very fault that was
    // mended.
    const patience = setTimeout(giveUpStart, START_PATIENCE_MS, pluginId);
    try {
      const manifest = await inTurn(pluginId, async () => {
        clearTimeout(patience);
        if (devPlugins.get(pluginId) !== approval) return;
        const more = requestedBeyond(approval.manifest, readRawManifest(approval.path));
        if (more.length > 0) {
          const what = `manifest now requests ${more.join(', ')}`;
          throw new Error(`PERMISSION_DENIED: ${what}; reload it from the Plugins page to review`);
        }
        const next = readManifest(approval.path);
        if (next.id !== pluginId) {
          throw new Error('PLUGIN_INVALID: manifest.id has changed; load the folder again');
        }
        return start(next, approval.path, approval.permissions, true);
      });
      if (!manifest) return;
      audit({ pluginId, api: 'plugin.reload.success', ok: true });
      options.onPluginReloaded({ pluginId, name: manifest.name, ok: true });
    } catch (error) {
      const message = messageOf(error);
      audit({ pluginId, api: 'plugin.reload.error', ok: false, message });
      options.onPluginReloaded({ pluginId, name, ok: false, message });
    }
  }

  return {
    async loadFromPath(path, granted, { development } = {}) {
      const manifest = readManifest(path);
      const { id } = manifest;
      const isDevelopment = development ?? devPlugins.has(id);
      giveUpStart(id);
      return inTurn(id, () => {
        forget(id);
        if (isDevelopment) {
          const permissions = allowedOf(resolveFsAccess(manifest), granted);
          devPlugins.set(id, { path, manifest, permissions });
          // From now on: what changes while it starts belongs to the next run.
          watch.add(id, path);
        }
        return start(manifest, path, granted, isDevelopment);
      });
    },

    async unload(pluginId) {
      forget(pluginId);
      giveUpStart(pluginId);
      await inTurn(pluginId, async () => {
        forget(pluginId);
        await end(pluginId);
      });
    },

    getLoaded: (pluginId) => loaded.get(pluginId),
    listLoaded: () => [...loaded.values()],

    devApproval: (pluginId) => devPlugins.get(pluginId) ?? null,

    invokePanelBridge: createPageCalls({
      dispatchHostCall,
      audit,
      registerDroppedFile: options.registerDroppedFile,
    }),
    getServiceStates,
    cancelSessionTools: invocations.cancelSession,

    async disposeAll() {
      isClosing = true;
      restarts.cancelAll();
      watch.dispose();
      devPlugins.clear();
      const all = [...loaded.values()];
      for (const run of all) run.beginEnd('Application shutting down');
      const ending = all.map(async (run) => {
        await stopServices(run);
        await run.unload(PLUGIN_SHUTDOWN_HOOK_TIMEOUT_MS);
      });
      await inTime(Promise.all(ending), PLUGIN_DISPOSE_ALL_TIMEOUT_MS);
      for (const run of all) run.finish('Application shutting down');
      services.clear();
    },
  };
}
