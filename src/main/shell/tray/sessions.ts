import type { Logger } from '#main/log';
import type { SessionRecord } from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { HostClient, NotificationRecord } from '#shared/host';
import { IPC, type TraySessionPreferences } from '#shared/ipc';
import { normalizeProjectPath } from '#shared/projects';
import { sessionIsArchived, sessionIsPinned } from '#shared/sessions';
import { record } from '#shared/values';
import { createHostRefresh } from '../host-refresh.ts';
import { buildTraySessionGroups, type TraySessionGroup } from './groups.ts';

const NOTIFICATION_LIMIT = 200;

const REFRESH_AFTER_INVOKE: ReadonlySet<string> = new Set([
  IPC.invoke.sessionCreate,
  IPC.invoke.sessionFork,
  IPC.invoke.sessionRename,
  IPC.invoke.sessionDelete,
  IPC.invoke.sessionMoveProject,
  IPC.invoke.sessionSummarizeTitle,
  IPC.invoke.sessionImportRun,
  IPC.invoke.notificationMarkRead,
  IPC.invoke.notificationMarkAllRead,
  IPC.invoke.notificationClear,
]);

/** Whether a session runs after this event; nothing when the event does not tell. */
function runningAfter(event: Record<string, unknown>): boolean | undefined {
  switch (event.type) {
    case 'agent_start':
    case 'turn_start':
    case 'compaction_start':
      return true;
    case 'agent_end':
    case 'error':
      return false;
    case 'compaction_end':
      // The automatic kind happens in the middle of a turn.
      return event.reason === 'manual' ? false : undefined;
    case 'status':
      return record(event.status)?.isRunning === true;
    default:
      return undefined;
  }
}

export interface TraySessionsOptions {
  getHost(): HostClient | null;
  /** The sessions in which a turn runs, as the main process counts them. */
  getRunningSessionIds(): Iterable<string>;
  isQuitting(): boolean;
  /** The groups are others now. */
  onChanged(): void;
  logger: Pick<Logger, 'app'>;
}

/** The sessions that the tray's menu offers, kept up to date by what the process sees and does. */
export function createTraySessions(options: TraySessionsOptions) {
  const { getRunningSessionIds, isQuitting, logger } = options;
  /** Until the page has told what is archived, the tray shows no session. */
  let preferences: TraySessionPreferences | undefined;
  /** The sessions that the menu may show. */
  let listed: SessionRecord[] = [];
  let groups: TraySessionGroup[] = [];
  let agentAvailable = true;
  /** Events tell of a start or an end before the main process has counted it. */
  const runningOverrides = new Map<string, boolean>();

  function publish(next: TraySessionGroup[]): void {
    if (JSON.stringify(next) === JSON.stringify(groups)) return;
    groups = next;
    options.onChanged();
  }

  function forget(): void {
    listed = [];
    publish([]);
  }

  function runningSessions(): Set<string> {
    if (!agentAvailable) return new Set();
    const running = new Set(getRunningSessionIds());
    for (const [id, isRunning] of runningOverrides) {
      if (isRunning) running.add(id);
      else running.delete(id);
    }
    return running;
  }

  /** A user has thousands of sessions, and this happens with every turn: so it asks for a few. */
  function candidates(notifications: readonly NotificationRecord[]): string[] {
    const pinned = Object.keys(preferences?.sessionMeta ?? {}).filter(
      (id) => preferences && sessionIsPinned(id, preferences.sessionMeta),
    );
    const unread = notifications.map(({ sessionId }) => sessionId);
    return [
      ...new Set([...getRunningSessionIds(), ...runningOverrides.keys(), ...unread, ...pinned]),
    ];
  }

  const refresh = createHostRefresh({
    getHost: options.getHost,
    isQuitting,
    async read(host) {
      const answer = await host.call('notification.list', { limit: NOTIFICATION_LIMIT });
      const { notifications } = answer;
      const { sessions } = await host.call('session.list', { ids: candidates(notifications) });
      return { sessions, notifications };
    },
    apply({ sessions, notifications }) {
      listed = sessions;
      const running = runningSessions();
      const known = new Set(sessions.map(({ id }) => id));
      for (const id of runningOverrides.keys()) if (!known.has(id)) runningOverrides.delete(id);
      publish(
        preferences ? buildTraySessionGroups(sessions, running, notifications, preferences) : [],
      );
    },
    clear: forget,
    failed(error) {
      forget();
      logger.app('diagnostics', 'warn', 'tray session refresh failed', { data: messageOf(error) });
    },
  });

  function observeAgent(payload: unknown): void {
    const { sessionId, event, parentToolCallId } = record(payload) ?? {};
    const isRunning = runningAfter(record(event) ?? {});
    // A subagent's start and end are steps of its parent's turn.
    if (typeof sessionId !== 'string' || parentToolCallId || isRunning === undefined) return;
    if (runningOverrides.get(sessionId) === isRunning) return;
    runningOverrides.set(sessionId, isRunning);
    refresh();
  }

  function observeHostStatus(payload: unknown): void {
    const status = record(payload);
    if (!status) return;
    const ok = status.ok === true;
    if (!ok) runningOverrides.clear();
    if (status.component === undefined || status.component === 'sidecar') agentAvailable = ok;
    refresh();
  }

  return {
    refresh,
    getGroups: (): readonly TraySessionGroup[] => groups,

    /** Sees everything that the page is told. */
    observeEvent(channel: string, payload: unknown): void {
      if (isQuitting()) return;
      if (channel === IPC.event.agentMessage) observeAgent(payload);
      else if (channel === IPC.event.hostStatus) observeHostStatus(payload);
      else if (channel === IPC.event.sessionsChanged || channel === IPC.event.notificationChanged) {
        refresh();
      }
    },

    /** Sees every request that was answered. */
    observeInvoke(channel: string): void {
      if (REFRESH_AFTER_INVOKE.has(channel)) refresh();
    },

    setPreferences(next: TraySessionPreferences): Promise<void> {
      preferences = next;
      return refresh();
    },

    /** Whether the session is still there to be opened. */
    canActivate(sessionId: string): boolean {
      const session = listed.find(({ id }) => id === sessionId);
      return (
        session !== undefined &&
        !sessionIsArchived(sessionId, preferences?.sessionMeta ?? {}) &&
        !preferences?.archivedProjectPaths.includes(normalizeProjectPath(session.projectPath))
      );
    },
  };
}

export type TraySessions = ReturnType<typeof createTraySessions>;
