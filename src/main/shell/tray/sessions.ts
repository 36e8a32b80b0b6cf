import process from 'node:process';
import type { Backends, MainEvents } from '#main/core';
import type { Logger } from '#main/log';
import type { AgentEvent, SessionRecord } from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { NotificationRecord } from '#shared/host';
import type { TraySessionPreferences } from '#shared/ipc';
import { folderKey } from '#shared/projects';
import { sessionIsArchived, sessionIsPinned } from '#shared/sessions';
import { createHostRefresh } from '../host-refresh.ts';
import { buildTraySessionGroups, type TraySessionGroup } from './groups.ts';

const NOTIFICATION_LIMIT = 200;

/** Whether a session runs after this event; nothing when the event does not tell. */
function runningAfter(event: AgentEvent): boolean | undefined {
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
      return event.status.isRunning;
    default:
      return undefined;
  }
}

export interface TraySessionsOptions {
  events: Pick<MainEvents, 'agent' | 'sessions' | 'notifications' | 'backends' | 'archive'>;
  backends: Backends;
  /** The sessions in which a turn runs, as the main process counts them. */
  getRunningSessionIds(): Iterable<string>;
  /** The sessions of other machines, which host-core does not know. */
  getRemoteSessions(): SessionRecord[];
  isQuitting(): boolean;
  /** The groups are others now. */
  onChanged(): void;
  logger: Pick<Logger, 'app'>;
}

/** The sessions that the tray's menu offers, kept up to date by what happens. */
export interface TraySessions {
  /** Reads the sessions anew; settles when the menu is up to date. */
  refresh(): Promise<void>;
  /** In the order of the menu. */
  getGroups(): readonly TraySessionGroup[];
  /** Takes the state of the page's sidebar. Settles when the menu follows. */
  setPreferences(next: TraySessionPreferences): Promise<void>;
  /** Whether the session is still there to be opened. */
  canActivate(sessionId: string): boolean;
  /** Whether the user has put the session away, or its whole project. */
  isArchived(session: Pick<SessionRecord, 'id' | 'projectPath'>): boolean;
}

export function createTraySessions(options: TraySessionsOptions): TraySessions {
  const { events, getRunningSessionIds, isQuitting, logger } = options;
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
    backends: options.backends,
    isQuitting,
    async read(host) {
      const answer = await host.call('notification.list', { limit: NOTIFICATION_LIMIT });
      const { notifications } = answer;
      const ids = candidates(notifications);
      const { sessions } = await host.call('session.list', { ids });
      const remote = options.getRemoteSessions().filter(({ id }) => ids.includes(id));
      return { sessions: [...sessions, ...remote], notifications };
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

  function isArchived({ id, projectPath }: Pick<SessionRecord, 'id' | 'projectPath'>): boolean {
    if (!preferences) return false;
    const { sessionMeta, archivedProjectPaths } = preferences;
    return (
      sessionIsArchived(id, sessionMeta) ||
      archivedProjectPaths.includes(folderKey(projectPath, process.platform))
    );
  }

  function follow(): void {
    if (!isQuitting()) refresh();
  }

  events.sessions.event(follow);
  events.notifications.event(follow);
  events.agent.event(({ envelope: { sessionId, event, parentToolCallId } }) => {
    const isRunning = runningAfter(event);
    // A subagent's start and end are steps of its parent's turn.
    if (parentToolCallId || isRunning === undefined) return;
    if (runningOverrides.get(sessionId) === isRunning) return;
    runningOverrides.set(sessionId, isRunning);
    follow();
  });
  events.backends.event(({ ok, component }) => {
    if (!ok) runningOverrides.clear();
    if (component !== 'host') agentAvailable = ok;
    follow();
  });

  return {
    refresh,
    getGroups: (): readonly TraySessionGroup[] => groups,

    setPreferences(next: TraySessionPreferences): Promise<void> {
      preferences = next;
      events.archive.emit();
      return refresh();
    },

    canActivate(sessionId: string): boolean {
      const session = listed.find(({ id }) => id === sessionId);
      return session !== undefined && !isArchived(session);
    },

    isArchived,
  };
}
