/*
 * Runs the renderer's real store against a main process that is played by two maps, one of session
 * records and one of their messages. The store's requests go through the window bridge to the
 * answers in `createPage`, which read and change these maps; a test changes the same transcripts
 * directly, and sends events in by `tell`. Each page has maps of its own, and the stubbed globals
 * are undone when the test finishes.
 */
import { onTestFinished, vi } from 'vitest';
import type { AgentEvent, SessionRecord, SessionWindow, TranscriptMessage } from '#shared/chat';
import type { ProviderRow } from '#shared/models';
import { createAppStore } from '../../src/renderer/store/app-store.ts';
import { installWindowBridge, type Script } from './window-bridge.ts';

const CREATED_AT = '2026-01-01T00:00:00.000Z';

export const session = (id: string, more: Partial<SessionRecord> = {}): SessionRecord => ({
  id,
  title: `About ${id}`,
  mode: 'agent',
  permissionMode: 'ask',
  planningState: 'inactive',
  providerId: 'p',
  modelId: 'm',
  createdAt: CREATED_AT,
  updatedAt: CREATED_AT,
  source: 'desktop',
  ...more,
});

export const message = (
  id: string,
  role: TranscriptMessage['role'] = 'assistant',
  more: Partial<TranscriptMessage> = {},
): TranscriptMessage => ({
  id,
  role,
  content: `${id} says`,
  createdAt: CREATED_AT,
  status: 'complete',
  ...more,
});

/** A moment that a test decides: what waits for it goes on when it is told. */
export function signal<Value = void>() {
  // The executor of a promise runs at once, so `tell` is already the real one when it is returned.
  // Only the first call of it counts; a promise settles once.
  let tell: (value: Value) => void = () => {};
  const told = new Promise<Value>((resolve) => {
    tell = resolve;
  });
  return { told, tell };
}

/**
 * The page's store on a main process that keeps sessions and nothing else. `script` answers instead
 * of it.
 */
export function createPage(script: Script = {}) {
  const sessions = new Map<string, SessionRecord>();
  const transcripts = new Map<string, TranscriptMessage[]>();

  // A session without a transcript gets an empty window, while an unknown id gets null. The window
  // spans all messages, so there is never more before or after it.
  const windowOf = (id: string): SessionWindow | null => {
    const record = sessions.get(id);
    const messages = transcripts.get(id) ?? [];
    const messageCount = messages.length;
    return record
      ? {
          ...record,
          messages,
          messageCount,
          messageStart: 0,
          messageEnd: messageCount,
          hasMoreBefore: false,
          hasMoreAfter: false,
        }
      : null;
  };
  // Later layers win: the defaults, then the kept record, then the change. An unknown id is
  // thereby created, and a key that is present in `change` but undefined replaces the kept value
  // too.
  const configured = (id: string, change: Partial<SessionRecord>) => {
    const record = { ...session(id), ...sessions.get(id), ...change };
    sessions.set(id, record);
    return { session: record };
  };

  // Has to come before the bridge is installed and the store is created, so that both find a
  // window.
  vi.stubGlobal('window', new EventTarget());
  // `script` is spread last, so it replaces answers one by one; the others go on working with the
  // maps.
  const bridge = installWindowBridge({
    appGetVersion: () => ({
      name: 'desktop',
      version: '1',
      protocolVersion: 11,
      platform: 'linux',
      arch: 'x64',
    }),
    appHealth: () => ({ ok: true }),
    appGetOnboarding: () => ({ showChecklist: false, steps: [] }),
    settingsGet: () => ({ defaultProviderId: 'p', defaultModelId: 'm' }),
    settingsSet: (settings) => settings,
    providersList: () => ({ providers: [{ id: 'p', models: [{ id: 'm' }] } as ProviderRow] }),
    providersListModels: () => ({ models: [], source: 'cache' }),
    projectGet: () => ({ workspace: null }),
    projectClear: () => ({ ok: true }),
    projectSet: (path) => ({ workspace: { path, name: path } }),
    notificationList: () => ({ notifications: [], unreadCount: 0 }),
    plansPending: () => ({ plans: [] }),
    sessionList: () => ({
      sessions: [...sessions.values()].map((record) => {
        // The count is left out where it is undefined or 0, since spreading either adds no key.
        const messageCount = transcripts.get(record.id)?.length;
        return { ...record, ...(messageCount && { messageCount }) };
      }),
    }),
    sessionGet: ({ id }) => ({ session: windowOf(id) }),
    // The id is made before the record is stored: with two sessions in the map, the next one is
    // `new-3`.
    sessionCreate: (request) =>
      configured(`new-${sessions.size + 1}`, { title: '', ...request } as Partial<SessionRecord>),
    sessionConfigure: (id, change) => configured(id, change),
    sessionRename: (id, title) => ({ ok: Boolean(configured(id, { title })) }),
    agentPrompt: () => ({ turnId: 't' }),
    agentAbort: () => ({ ok: true }),
    agentFindPrompt: ({ sessionId, messageId }) => ({
      found: transcripts.get(sessionId)?.some(({ id }) => id === messageId) === true,
    }),
    // Takes away this one message and leaves those after it. It stores a new array instead of
    // changing the old one, which a window given out earlier may still hold.
    agentTakeBack({ sessionId, messageId }) {
      const messages = transcripts.get(sessionId) ?? [];
      transcripts.set(
        sessionId,
        messages.filter(({ id }) => id !== messageId),
      );
      return { takenBack: true };
    },
    agentQueueList: () => ({ entries: [] }),
    ...script,
  });
  const { useAppStore: store, createSessionFromDraft } = createAppStore();
  onTestFinished(() => {
    vi.unstubAllGlobals();
  });

  return {
    store,
    createSessionFromDraft,
    ...bridge,
    transcripts,
    state: store.getState,
    /** Puts sessions where the main process keeps them, and lists them in the page. */
    async list(...records: SessionRecord[]) {
      // The records have to be in the map before the refresh, since `sessionList` reads the map at
      // the moment it is asked.
      for (const record of records) sessions.set(record.id, record);
      await store.getState().refreshSessions();
    },
    tell: (sessionId: string, event: AgentEvent, more: { turnId?: string; ts?: number } = {}) =>
      store.getState().handleAgentEvent({ sessionId, ts: Date.now(), event, ...more }),
  };
}
