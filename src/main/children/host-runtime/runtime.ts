import type { MainEvents, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import type { FileFetches } from '#main/markets';
import type { PersistenceOutbox } from '#main/outbox';
import type { AgentEventEnvelope, ToolPermissionRequest } from '#shared/chat';
import { CodedError, messageOf } from '#shared/errors';
import type { HostNotifications } from '#shared/host';
import type { AgentSidecar } from '../agent-sidecar.ts';
import { HostProcess, renewHostStore } from '../host-process.ts';
import type { ChildExitInfo } from '../rpc-child.ts';
import type { ChildKind } from '../supervisor.ts';
import { type ApplicationFolders, resolveBuiltinPluginsDir, resolveHostBinary } from './binary.ts';
import { createDesktopTools, type DesktopToolsOptions } from './desktop-tools.ts';
import { diagnoseHostFailure } from './diagnosis.ts';
import { assertLinuxGlibcSupported } from './glibc.ts';

/** The clients of the running children. A restart replaces them: read them anew at each use. */
export interface ChildrenState {
  host: HostProcess | null;
  sidecar: AgentSidecar | null;
}

/** The facts about a running tool call. */
export interface AskingToolCall {
  turnId?: string;
  parentToolCallId?: string;
  agentName?: string;
}

export interface HostRuntimeOptions extends DesktopToolsOptions {
  state: Pick<ChildrenState, 'host'>;
  dataDir: string;
  folders: ApplicationFolders;
  logger: Pick<Logger, 'app' | 'child' | 'flushChild'>;
  persistenceOutbox: Pick<PersistenceOutbox, 'flush'>;
  events: Pick<MainEvents, 'backends' | 'plans' | 'sessions' | 'arrivals'>;
  sendToRenderer: SendToRenderer;
  emitAgentEvent(envelope: AgentEventEnvelope): void;
  findToolCall(sessionId: string, toolCallId: string): AskingToolCall | undefined;
  /** The arguments that a user is asked about, with what only this process knows of them. */
  explainArguments(request: ToolPermissionRequest): unknown;
  togglePluginLauncher(): Promise<void>;
  /** Downloads that host-core asks for. */
  fileFetches: FileFetches;
  proxyFor(address: string): Promise<string | undefined>;
  /** The turns that the agent is at: they go on with the next host-core. */
  runningTurns(): string[];
  /**
   * Called whenever a new host-core has shaken hands: for what it must be told again, like the
   * launcher's shortcut, and for the import of older tasks. Nothing waits for it.
   */
  onHandshake(): void;
  superviseRestart(kind: ChildKind): Promise<void>;
  isQuitting(): boolean;
  platform?: string;
}

/** A host-core that has answered for so long works as usual. */
const SETTLED_MS = 60_000;
const MAX_COUNTED_HANGS = 3;

/**
 * Gives each host-core that follows one that did not answer three times as long: it may be at work
 * on a large store, or wait for a slow disk, and would never come to an end otherwise.
 */
function createPatience() {
  let hangs = 0;
  let readyAt = Number.POSITIVE_INFINITY;
  const counted = () => (performance.now() - readyAt > SETTLED_MS ? 0 : hangs);
  return {
    factor: () => 3 ** counted(),
    noteReady() {
      readyAt = performance.now();
    },
    noteHang() {
      hangs = Math.min(counted() + 1, MAX_COUNTED_HANGS);
      readyAt = Number.POSITIVE_INFINITY;
    },
  };
}

/** Starts host-core and ties it to the rest of the main process. */
export function createHostRuntime(options: HostRuntimeOptions) {
  const { state, dataDir, folders, logger, events, sendToRenderer } = options;
  const { platform = process.platform } = options;
  const desktopTools = createDesktopTools(options);
  const patience = createPatience();
  /** The host-core that could not close what a crash left open, as on a full disk. */
  let unrecovered: HostProcess | undefined;

  const launch = () => {
    const builtinPlugins = resolveBuiltinPluginsDir(folders);
    return new HostProcess({
      binaryPath: resolveHostBinary(folders),
      dataDir,
      patience: patience.factor,
      env: builtinPlugins ? { WEXA_DESKTOP_BUILTIN_PLUGINS_DIR: builtinPlugins } : {},
      onStderr: (text) => logger.child('host', text),
      diagnoseFailure: diagnoseHostFailure,
    });
  };

  function askForPermission(request: ToolPermissionRequest): void {
    const { requestId, sessionId, toolCallId, toolName, risk, reason } = request;
    const { sessionScope, sentences } = request;
    const { turnId, parentToolCallId, agentName } =
      options.findToolCall(sessionId, toolCallId) ?? {};
    logger.app('permission', 'info', 'permission requested', {
      requestId,
      sessionId,
      turnId,
      toolCallId,
      parentToolCallId,
      agentName,
      data: { toolName, risk, reason },
    });
    options.emitAgentEvent({
      sessionId,
      ts: Date.now(),
      event: {
        type: 'tool_permission_request',
        request: {
          requestId,
          sessionId,
          toolCallId,
          toolName,
          argsPreview: options.explainArguments(request),
          risk,
          reason,
          ...(sessionScope && { sessionScope }),
          ...(sentences && { sentences }),
          ...(agentName && { agentName }),
          ...(parentToolCallId && { parentToolCallId }),
        },
      },
    });
  }

  async function toggleLauncher(): Promise<void> {
    try {
      await options.togglePluginLauncher();
    } catch (error) {
      const data = messageOf(error);
      logger.app('diagnostics', 'error', 'Windows global shortcut failed', { data });
    }
  }

  function handleExit({ code, signal, intentional }: ChildExitInfo): void {
    logger.flushChild('host');
    state.host = null;
    if (intentional || options.isQuitting()) return;
    logger.app('runtime', 'error', 'host-core exited unexpectedly', {
      code: 'HOST_UNAVAILABLE',
      data: { exitCode: code, signal },
    });
    events.backends.emit({ ok: false, component: 'host', restarting: true });
    void options.superviseRestart('host');
  }

  async function findProxy(
    host: HostProcess,
    { lookupId, url }: HostNotifications['configSync.findProxy'],
  ): Promise<void> {
    const proxy = await options.proxyFor(url);
    await host
      .call('configSync.proxyFound', { lookupId, ...(proxy && { proxy }) })
      // One that has gone asks no more.
      .catch(() => {});
  }

  /** Listens to a host-core; its notifications count only while it is the current one. */
  function wireHost(host: HostProcess): void {
    host.onNotification((method, params) => {
      if (state.host !== host) return;
      switch (method) {
        case 'permissions.request':
          return askForPermission(params);
        case 'plugins.execute':
          void desktopTools.execute(host, params);
          return;
        case 'plugins.cancelExecution':
          return desktopTools.cancel(params.executionId);
        case 'keyboard.shortcut':
          if (platform === 'win32' && params.binding === 'Alt+Space') void toggleLauncher();
          return;
        case 'plugin.installProgress':
          return sendToRenderer('pluginInstallProgress', params);
        case 'market.fetch':
          void options.fileFetches.start(host, params);
          return;
        case 'market.stopFetch':
          return options.fileFetches.stop(params.fetchId);
        case 'plans.changed':
          return events.plans.emit(params);
        case 'session.removed':
          return events.sessions.emit({ reason: 'delete', isAnswered: true, ...params });
        case 'configSync.findProxy':
          void findProxy(host, params);
          return;
        case 'configSync.changed':
          return sendToRenderer('configSyncChanged', params);
        case 'configSync.arrived':
          return events.arrivals.emit(params);
        case 'configSync.progress':
          return sendToRenderer('configSyncProgress', params);
      }
    });
    host.onExit((exit) => {
      if (host.hasHung()) patience.noteHang();
      if (state.host === host) handleExit(exit);
    });
  }

  /** Starts a new host-core and makes it the current one. A failed start leaves none behind. */
  async function startHost(): Promise<void> {
    assertLinuxGlibcSupported();
    const host = launch();
    wireHost(host);
    state.host = host;
    try {
      await host.handshake();
      patience.noteReady();
      const data = { generation: host.generation };
      logger.app('runtime', 'info', 'host-core handshake ok', { data });
      options.onHandshake();
      await options.persistenceOutbox.flush(() => state.host);
      await recoverReplies(host);
      if (state.host !== host) {
        throw new CodedError('HOST_UNAVAILABLE', 'host-core exited during its start');
      }
    } catch (error) {
      if (state.host === host) state.host = null;
      logger.flushChild('host');
      await host.dispose();
      throw error;
    }
  }

  /** Closes what a crash left open; the messages that were under way are stored by now. */
  async function recoverReplies(host: HostProcess): Promise<void> {
    try {
      const runningTurns = options.runningTurns();
      await host.call('session.recoverInflightMessages', { runningTurns });
      unrecovered = undefined;
    } catch (error) {
      unrecovered = host;
      const message = 'in-flight reply recovery after outbox drain failed';
      logger.app('persistence', 'warn', message, { data: messageOf(error) });
    }
  }

  return {
    startHost,
    renewStore: () => renewHostStore({ binaryPath: resolveHostBinary(folders), dataDir }),

    /** Tries again what failed at the start: until then, the sessions concerned stay busy. */
    async recoverMissedReplies(): Promise<void> {
      if (unrecovered && unrecovered === state.host) await recoverReplies(unrecovered);
    },
  };
}
