import type { MainEvents, SendToRenderer } from '#main/core';
import type { AgentEvent, SessionRecord } from '#shared/chat';
import { ErrorCodes, messageOf } from '#shared/errors';
import type { RacpEvent, RacpSession } from '#shared/racp';
import { trimmed } from '#shared/values';
import { createRemoteBackend } from './backend.ts';
import type { RemoteHostClient } from './client/index.ts';
import { createRemoteEventBridge, type RemoteHostLifecycleEvent } from './event-bridge.ts';
import { createHostSessions } from './host-sessions.ts';
import { makeRemoteSessionId, parseRemoteSessionId } from './ids.ts';
import type { Log } from './log.ts';
import type { BackendRouter } from './router.ts';

/** Much may have happened unheard: the window reads anew what it knows of other machines. */
export const RESYNC = { reason: 'remote.resync' } as const;

export interface RemoteHostConnectionOptions {
  hostKey: string;
  /** The user's name for the machine. */
  label: string;
  client: RemoteHostClient['client'];
  router: BackendRouter;
  events: Pick<MainEvents, 'agent' | 'sessions'>;
  sendToRenderer: SendToRenderer;
  log?: Log;
}

/** The sessions of one remote host as they stand in this window. */
export interface RemoteHostConnection {
  hostKey: string;
  /** Settles once its sessions can be used. */
  open(): Promise<void>;
  close(): void;
  sessions(): SessionRecord[];
  /** The remote host tells no more of a session, or of all when none is named: asks it to go on. */
  watchAgain(hostSessionId: string | undefined): Promise<void>;
  /** For a page that has not heard of what runs. */
  tellRunning(): void;
  /** Ends the turns that ran when the connection was lost: nothing more is heard of them. */
  endRunning(): void;
}

export function createRemoteHostConnection(
  options: RemoteHostConnectionOptions,
): RemoteHostConnection {
  const { hostKey, label, client, router, events, sendToRenderer, log } = options;
  const registered = new Map<string, string>();
  let unsubscribe: (() => void) | undefined;

  const sessions = createHostSessions({
    hostKey,
    label,
    onQueueChange: (change) => sendToRenderer('agentQueueChanged', change),
    onQueueMoved: (hostSessionId) => void backend.refreshQueue(hostSessionId),
  });
  const backend = createRemoteBackend({
    hostKey,
    label,
    client,
    sessions,
  });

  const tell = (sessionId: string, event: AgentEvent, turnId?: string) =>
    events.agent.emit({
      envelope: { sessionId, ...(turnId && { turnId }), ts: Date.now(), event },
      origin: 'remote',
    });

  async function watch(hostSessionId: string): Promise<void> {
    await client
      .request('events/subscribe', { scope: 'session', sessionId: hostSessionId })
      .catch((error) => {
        log?.('warn', `events/subscribe failed for session ${hostSessionId}`, messageOf(error));
      });
  }

  /** Asks to be told which sessions there are, and how each is. */
  async function watchHost(): Promise<void> {
    await client.request('events/subscribe', { scope: 'host' }).catch((error) => {
      log?.('warn', 'events/subscribe host scope failed', messageOf(error));
    });
  }

  async function register(session: RacpSession): Promise<void> {
    sessions.set(session);
    const { id: hostSessionId } = session;
    if (registered.has(hostSessionId)) return;
    const remoteSessionId = makeRemoteSessionId(hostKey, hostSessionId);
    router.registerBackend(remoteSessionId, backend);
    registered.set(hostSessionId, remoteSessionId);
    await watch(hostSessionId);
  }

  function unregister(hostSessionId: string): void {
    const remoteSessionId = registered.get(hostSessionId);
    if (remoteSessionId === undefined) return;
    registered.delete(hostSessionId);
    router.unregisterBackend(remoteSessionId);
  }

  /** Closes a plan that waits in this window when it was answered elsewhere. */
  function settlePlan({ id, planningState: state }: RacpSession, sessionId: string): void {
    if (!sessions.plan(id) || state === 'awaiting_approval') return;
    sessions.forgetPlan(id);
    tell(sessionId, { type: 'planning_state', state });
  }

  function follow(event: RemoteHostLifecycleEvent): void {
    const { kind, hostSessionId, remoteSessionId, session } = event;
    if (kind === 'session.created') void register(session);
    else if (kind === 'session.changed') {
      const wasRunning = sessions.isRunning(hostSessionId);
      sessions.set(session);
      settlePlan(session, remoteSessionId);
      // The end itself was told before this session was watched.
      if (wasRunning && !sessions.isRunning(hostSessionId)) {
        tell(remoteSessionId, { type: 'agent_end' });
        events.sessions.emit(RESYNC);
      }
    } else {
      unregister(hostSessionId);
      sessions.delete(hostSessionId);
    }
  }

  const bridge = createRemoteEventBridge({
    hostKey,
    label,
    emitAgent(envelope) {
      const { hostSessionId = '' } = parseRemoteSessionId(envelope.sessionId) ?? {};
      sessions.followPlan(hostSessionId, envelope);
      events.agent.emit({ envelope, origin: 'remote' });
    },
    emitSessions: (change) => events.sessions.emit(change),
    onLifecycle: follow,
    log,
  });

  function receive(event: RacpEvent): void {
    sessions.follow(event);
    bridge.handle(event);
    if (event.kind === 'resync.required') events.sessions.emit(RESYNC);
  }

  return {
    hostKey,

    async open() {
      if (unsubscribe) return;
      unsubscribe = client.subscribe(receive);
      // All at once: over a slow line, each answer that is waited for takes its time.
      const watching = watchHost();
      try {
        const { sessions: listed } = await client.request('session/list');
        await Promise.all(listed.filter((session) => trimmed(session?.id)).map(register));
      } catch (error) {
        const message = 'session/list failed; connection stays with no registered sessions';
        log?.('error', message, messageOf(error));
      }
      await watching;
    },

    close() {
      if (!unsubscribe) return;
      unsubscribe();
      unsubscribe = undefined;
      for (const hostSessionId of [...registered.keys()]) unregister(hostSessionId);
    },

    sessions: sessions.records,

    async watchAgain(hostSessionId) {
      await (hostSessionId === undefined ? watchHost() : watch(hostSessionId));
      events.sessions.emit(RESYNC);
    },

    tellRunning() {
      for (const [hostSessionId, turnId] of sessions.running()) {
        tell(makeRemoteSessionId(hostKey, hostSessionId), { type: 'agent_start' }, turnId);
        // Brings what the turn waits for, too.
        if (registered.has(hostSessionId)) void watch(hostSessionId);
      }
    },

    endRunning() {
      const message = 'the connection to the other machine was lost';
      const error = { code: ErrorCodes.HOST_DISCONNECTED, message };
      for (const [hostSessionId, turnId] of sessions.running()) {
        sessions.stopped(hostSessionId);
        tell(makeRemoteSessionId(hostKey, hostSessionId), { type: 'error', error }, turnId);
      }
    },
  };
}
