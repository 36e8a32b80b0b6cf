import {
  AgentSidecar,
  type ApplicationFolders,
  type ChildKind,
  type ChildrenState,
  type SidecarExitInfo,
} from '#main/children';
import type { MainEvents } from '#main/core';
import type { Logger } from '#main/log';
import type { AgentEventEnvelope } from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { NetworkProxySettings } from '#shared/network';
import type { LeftOutTool } from '#shared/sidecar';
import type { PlanRuntime } from '../plans/runtime.ts';
import type { InflightCheckpoints } from '../ports.ts';
import type { SessionCoordination } from '../turns/coordination.ts';
import type { EventPersistence } from './persistence.ts';
import { classifySidecarCrash } from './sidecar-crash.ts';
import { sidecarLaunch } from './sidecar-launch.ts';
import { createToolLog } from './tool-log.ts';

export interface SidecarRuntimeOptions {
  state: ChildrenState;
  dataDir: string;
  folders: ApplicationFolders;
  logger: Pick<Logger, 'app' | 'child' | 'flushChild'>;
  coordination: SessionCoordination;
  plans: Pick<PlanRuntime, 'finishTurn' | 'executions'>;
  persistence: EventPersistence;
  inflightCheckpointer: Pick<InflightCheckpoints, 'settle'>;
  emitAgentEvent(envelope: AgentEventEnvelope): void;
  events: Pick<MainEvents, 'agent' | 'backends'>;
  /** Installs the answers to what a new sidecar asks the desktop for, and the desktop's tools. */
  equipSidecar(sidecar: AgentSidecar): void;
  /** The service of a model refuses these tools. */
  noteLeftOut(tools: readonly LeftOutTool[]): void;
  currentNetworkProxy(): NetworkProxySettings;
  /** The proxies that count when the settings leave the choice to the system. */
  systemProxies(): Promise<Record<string, string | undefined>>;
  superviseRestart(kind: ChildKind): Promise<void>;
  isQuitting(): boolean;
}

/** Starts the agent sidecar, spreads what it tells, and cleans up when it dies. */
export function createSidecarRuntime(options: SidecarRuntimeOptions) {
  const { state, dataDir, logger, coordination, plans, persistence, emitAgentEvent } = options;
  const { inflightCheckpointer, events } = options;
  const toolLog = createToolLog(logger);
  /** Runs already, for the next start. */
  let prepared: AgentSidecar | undefined;

  function handleEvent(envelope: AgentEventEnvelope): void {
    const { sessionId, ts, event, turnId, parentToolCallId, agentName } = envelope;
    if (event.type === 'tool_end') {
      const start = coordination.activeToolCalls.find(sessionId, event.toolCallId);
      toolLog.ended(envelope, event, start);
    }
    emitAgentEvent(envelope);
    const message = persistence.persistAgentEvent(envelope);
    if (!message) return;
    const row = { type: 'message_end', message } as const;
    emitAgentEvent({ sessionId, ts, turnId, parentToolCallId, agentName, event: row });
  }

  /** Ends a turn that the sidecar has taken with it. */
  async function settleCrashedSession(sessionId: string, turnId: string, crashCode: string) {
    // The user may have stopped it before.
    const isStopped = !coordination.isTurnDispatchable(sessionId, turnId);
    const errorCode = isStopped ? 'TURN_ABORTED' : crashCode;
    inflightCheckpointer.settle(sessionId);
    await state.host?.call('plans.abort', { sessionId }).catch(() => {});
    // Host-core restores a reply from its last snapshot only when it has nothing newer.
    await persistence.stored();
    // The agent is gone, so its end is announced for it.
    const error = { code: errorCode, message: 'The agent ended unexpectedly.', retriable: true };
    emitAgentEvent({ sessionId, turnId, ts: Date.now(), event: { type: 'error', error } });
    await plans.finishTurn(sessionId, 'aborted', errorCode, { turnId, recoverInflight: true });
  }

  function handleCrash({ code: exitCode, signal, stderrTail }: SidecarExitInfo): void {
    const { errorCode, ...crash } = classifySidecarCrash(stderrTail);
    for (const [sessionId, turnId] of coordination.activeTurns) {
      settleCrashedSession(sessionId, turnId, errorCode).catch((error) => {
        const data = messageOf(error);
        logger.app('runtime', 'warn', 'crashed-turn settlement failed', { sessionId, data });
      });
    }
    for (const { id } of plans.executions.unfinished()) void plans.executions.interrupt(id);
    const data = { exitCode, signal, stderrTail, ...crash };
    logger.app('runtime', 'error', 'agent sidecar exited unexpectedly', { data });
    events.backends.emit({ ok: false, component: 'sidecar', restarting: true });
    void options.superviseRestart('sidecar');
  }

  /** One that is no longer the current sidecar may go without a word. */
  function wireSidecar(sidecar: AgentSidecar): void {
    sidecar.onNotification((method, params) => {
      if (method === 'agent.event') handleEvent(params);
      else if (method === 'tools.leftOut') options.noteLeftOut(params.tools);
      else if (method === 'native.agent.event') {
        events.agent.emit({ envelope: params, origin: 'native' });
      }
    });
    sidecar.onExit((exit) => {
      if (state.sidecar !== sidecar) return;
      logger.flushChild('agent');
      state.sidecar = null;
      const calls = coordination.activeToolCalls.interrupt();
      if (options.isQuitting()) return;
      persistence.keepLastWords();
      for (const call of calls) toolLog.interrupted(call, exit);
      handleCrash(exit);
    });
  }

  async function configure(sidecar: AgentSidecar) {
    const networkProxy = options.currentNetworkProxy();
    const isSystem = networkProxy.mode === 'system';
    const systemProxies = isSystem ? await options.systemProxies() : undefined;
    return sidecar.call('sidecar.configure', {
      hostBinary: state.host?.binaryPath,
      dataDir,
      networkProxy,
      ...(systemProxies && { systemProxies }),
    });
  }

  const launch = () =>
    new AgentSidecar({
      launch: sidecarLaunch(options.folders),
      isAwaited: () => coordination.activeTurns.size > 0,
      onStderr: (text) => logger.child('agent', text),
    });

  /** Makes a new sidecar the current one. A failed start leaves none behind. */
  async function startSidecar(): Promise<void> {
    persistence.keepLastWords();
    const sidecar = prepared ?? launch();
    prepared = undefined;
    wireSidecar(sidecar);
    options.equipSidecar(sidecar);
    state.sidecar = sidecar;
    try {
      if (state.host) sidecar.setHost(state.host);
      await configure(sidecar);
    } catch (error) {
      if (state.sidecar === sidecar) state.sidecar = null;
      logger.flushChild('agent');
      await sidecar.dispose();
      throw error;
    }
    logger.app('runtime', 'info', 'agent sidecar configured');
  }

  return {
    startSidecar,

    prepareSidecar(): void {
      if (!state.sidecar) prepared ??= launch();
    },

    /** Ends one that was prepared and never needed. */
    dispose: async () => prepared?.dispose(),

    /** Tells a running sidecar the way into the network anew. */
    async reconfigureSidecar(): Promise<void> {
      if (state.sidecar) await configure(state.sidecar);
    },
  };
}
