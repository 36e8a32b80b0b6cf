/*
 * Sends requests about sessions, prompts, notifications and settings, and brings some answers into
 * the shape that pages expect. Answers that carry sessions pass through `answeredSession`,
 * `answeredWindow` or a map over the list, and settings pass through `pageSettings` on the way in.
 * The remaining members hand back the promise of `invoke` as it is. The helpers copy what they
 * change, and a failed request passes through them as a rejection.
 */
import {
  normalizeMode,
  type SessionRecord,
  type SessionWindowRequest,
  type TranscriptMessage,
} from '#shared/chat';
import type { SessionConfiguration } from '#shared/host';
import type { RequestArgs } from '#shared/ipc';
import {
  type AppSettings,
  normalizePageSettings,
  validatePageSettingsWrite,
} from '#shared/settings';
import { windowBridge } from '../bridge.ts';
import { invoke } from './invoke.ts';

/** Sessions of older versions lack their source, and name their mode otherwise. */
function normalizeSessionRecord<Session extends SessionRecord>(session: Session): Session {
  // The two fields come after the spread so that they win over the old ones. Only a null or
  // missing source becomes 'desktop'; any other is kept.
  return { ...session, source: session.source ?? 'desktop', mode: normalizeMode(session.mode) };
}

/**
 * For answers that are sure to hold a session. Their other fields are kept.
 */
async function answeredSession<Result extends { session: SessionRecord }>(
  answer: Promise<Result>,
): Promise<Result> {
  const result = await answer;
  return { ...result, session: normalizeSessionRecord(result.session) };
}

/** The source stays as it is, as a missing one tells something. */
function normalizeSessionOrNull<Session extends SessionRecord>(
  session: Session | null | undefined,
): Session | null {
  return session ? { ...session, mode: normalizeMode(session.mode) } : null;
}

/**
 * For answers whose session may be missing. Undefined turns into null, so callers have one empty
 * case to test.
 */
async function answeredWindow<Session extends SessionRecord>(
  answer: Promise<{ session?: Session | null }>,
): Promise<{ session: Session | null }> {
  const result = await answer;
  return { ...result, session: normalizeSessionOrNull(result.session) };
}

function pageSettings(settings: AppSettings | null): AppSettings | null {
  // Null passes straight through. Without a bridge, or without a platform on it, an empty string
  // is handed on as the platform.
  return settings && normalizePageSettings(settings, windowBridge()?.platform ?? '');
}

/** Sessions, their turns and queues, and what the user has set for them. */
export const sessionRequests = {
  async listSessions(ids?: string[]) {
    // Without `ids` the request goes out with no payload at all. An empty list counts as given:
    // `listSessions([])` sends `{ ids: [] }`.
    const answer = await (ids ? invoke('sessionList', { ids }) : invoke('sessionList'));
    return { ...answer, sessions: answer.sessions.map(normalizeSessionRecord) };
  },
  createSession: (options?: RequestArgs<'sessionCreate'>[0]) =>
    answeredSession(invoke('sessionCreate', options ?? {})),
  forkSession: (sessionId: string, title: string, throughMessageId?: string) =>
    answeredWindow(invoke('sessionFork', { sessionId, title, throughMessageId })),
  getSession: (id: string, options?: Omit<SessionWindowRequest, 'id'>) =>
    answeredWindow(invoke('sessionGet', { id, ...options })),
  searchSessions: (query: string, offset = 0) => invoke('sessionSearch', { query, offset }),
  getSessionCollaboration: (sessionId: string) => invoke('sessionCollaboration', { sessionId }),
  getSessionScratchPath: (sessionId: string) => invoke('sessionGetScratchPath', { sessionId }),
  openSessionScratchPath: (sessionId: string) => invoke('sessionOpenScratchPath', { sessionId }),
  // This request takes two separate arguments rather than one object, as does `sessionConfigure`.
  // The members in `plain.ts` pass on one at most, so neither could stand there.
  renameSession: (id: string, title: string) => invoke('sessionRename', id, title),
  moveSessionProject: (sessionId: string, projectPath: string) =>
    answeredSession(invoke('sessionMoveProject', { sessionId, projectPath })),
  configureSession: (id: string, configuration: SessionConfiguration) =>
    answeredSession(invoke('sessionConfigure', id, configuration)),
  replaceSessionMessages: (sessionId: string, messages: TranscriptMessage[]) =>
    invoke('sessionReplaceMessages', { sessionId, messages }),
  listSessionRevisions: (sessionId: string, rootUserId: string) =>
    invoke('sessionListRevisions', { sessionId, rootUserId }),

  // `queueRests` is either true or absent: `abort('s')` sends `{ sessionId: 's' }` without the
  // key.
  abort: (sessionId: string, rest: { queueRests?: true } = {}) =>
    invoke('agentAbort', { sessionId, ...rest }),
  stop: (sessionId: string) => invoke('agentStop', { sessionId }),
  listQueuedPrompts: (sessionId: string) => invoke('agentQueueList', { sessionId }),
  removeQueuedPrompt: (turnId: string) => invoke('agentQueueRemove', { turnId }),
  prioritizeQueuedPrompt: (turnId: string) => invoke('agentQueuePrioritize', { turnId }),
  reorderQueuedPrompt: (turnId: string, direction: 'up' | 'down') =>
    invoke('agentQueueReorder', { turnId, direction }),
  /** The pending plans of one session, or of all. */
  pendingPlans: (sessionId?: string) => invoke('plansPending', sessionId ? { sessionId } : {}),

  listNotifications: (query?: { limit?: number }) => invoke('notificationList', query ?? {}),
  markNotificationRead: (id: string) => invoke('notificationMarkRead', { id }),
  setNotificationViewingSession: (sessionId: string | null) =>
    invoke('notificationSetViewingSession', { sessionId }),

  async getSettings(): Promise<AppSettings | null> {
    return pageSettings(await invoke('settingsGet'));
  },
  /** Refuses wrong settings before anything is sent. Answers all settings. */
  async setSettings(settings: Partial<AppSettings>): Promise<AppSettings | null> {
    // What the validation returns is what gets sent, not the caller's object. As the method is
    // async, an error thrown there arrives as a rejected promise.
    return pageSettings(await invoke('settingsSet', validatePageSettingsWrite(settings)));
  },
  configSyncPause: (paused: boolean) => invoke('configSyncPause', { paused }),
  configSyncUnlock: (backupPassword: string) => invoke('configSyncUnlock', { backupPassword }),
  // Only undefined leaves the path out; an empty string is still sent, unlike the session id in
  // `pendingPlans`.
  getAgentInstructions: (projectPath?: string) =>
    invoke('agentInstructionsGet', projectPath === undefined ? {} : { projectPath }),
  saveAgentInstructions: (request: RequestArgs<'agentInstructionsSave'>[0]) =>
    invoke('agentInstructionsSave', request),
};
