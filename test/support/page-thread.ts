/*
 * The conversation in a real browser, without the rest of the application. It is built for the
 * browser by `openThread`, which calls what stands in `thread`.
 */
import '../../src/renderer/shell/main-window.css';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import type { AgentEvent, SessionWindowRequest, TranscriptMessage } from '#shared/chat';
import { IPC } from '#shared/ipc';
import { useAppStore } from '../../src/renderer/store/index.ts';
import { showTheme } from '../../src/renderer/theme/index.ts';
import { SessionPane } from '../../src/renderer/transcript/index.ts';

/**
 * What the played main process keeps: `show` writes it, and the answers below read it. It lasts as
 * long as the page does.
 */
const transcripts = new Map<string, TranscriptMessage[]>();

/** Reads as host-core does: the newest messages, those before a position, or those around one. */
function readSession({ id, ...request }: SessionWindowRequest) {
  // Of 100 messages with a limit of 20, a plain request gets 80 to 100, one before 30 gets 10 to
  // 30, and one around position 50 gets 40 to 60. Around position 5 the start is held at 0, which
  // gives 0 to 20; around 95 the end is held at 100, which gives only 85 to 100.
  const all = transcripts.get(id) ?? [];
  const { messageLimit: limit = all.length, messageBefore = all.length, messageAround } = request;
  // Without a content limit, `slice` up to undefined keeps the whole text.
  const { contentLimit } = request;
  // This is -1 both when no message was asked for and when its id is unknown; either way the
  // request is read as one for the messages before a position.
  const around = all.findIndex((message) => message.id === messageAround);
  const start = Math.max(0, around < 0 ? messageBefore - limit : around - (limit >> 1));
  const end = Math.min(all.length, around < 0 ? messageBefore : start + limit);
  return {
    session: {
      id,
      title: id,
      mode: 'agent',
      source: 'desktop',
      messages: all
        .slice(start, end)
        .map((message) => ({ ...message, content: message.content.slice(0, contentLimit) })),
      messageCount: all.length,
      messageStart: start,
      messageEnd: end,
      hasMoreBefore: start > 0,
      hasMoreAfter: end < all.length,
    },
  };
}

const ANSWERS: Record<string, (payload: never) => unknown> = {
  [IPC.invoke.sessionGet]: readSession,
  [IPC.invoke.sessionList]: () => ({ sessions: [...transcripts.keys()].map((id) => ({ id })) }),
  /** The session "earlier" has what belongs to the other version. */
  [IPC.invoke.sessionActivateRevision]: ({ prefix }: { prefix: TranscriptMessage[] }) => ({
    messages: [...prefix, ...(transcripts.get('earlier') ?? [])],
  }),
  [IPC.invoke.sessionReplaceMessages]: () => ({}),
  [IPC.invoke.toolResolvePermission]: () => ({}),
};

// The imports above have been evaluated by now, so the bridge is there only for what is called
// later, such as the first rendering at the end.
Object.assign(window, {
  wexaDesktop: {
    platform: 'linux',
    on: () => () => {},
    async invoke(channel: string, payload: never) {
      // A channel without an answer resolves with `ok: false` and does not reject. Its name is in
      // the message, which tells what to add to `ANSWERS`.
      const answer = ANSWERS[channel];
      return answer
        ? { ok: true, data: answer(payload) }
        : { ok: false, error: { code: 'UNSUPPORTED', message: `${channel} is not played` } };
    },
  },
});

function Panes() {
  // The key keeps a pane mounted while its session is retained, even when the order changes. Only
  // the first session is visible; the others stay in the page hidden.
  const ids = useAppStore((state) => state.retainedSessionIds);
  return ids.map((id, index) =>
    createElement(SessionPane, { key: id, sessionId: id, visible: index === 0 }),
  );
}

const createdAt = new Date(2026, 0, 1).toISOString();

const thread = {
  store: useAppStore,
  /** Keeps a session with these messages, and shows it. Done when the page has them. */
  async show(id: string, messages?: Partial<TranscriptMessage>[]) {
    // Without `messages`, the transcript from an earlier call is shown again. Fields that a
    // message brings win over the defaults, and its default id is made of the session and its
    // position, such as `long-0`.
    if (messages) {
      transcripts.set(
        id,
        messages.map((message, index) => ({
          id: `${id}-${index}`,
          role: 'assistant',
          content: '',
          createdAt,
          status: 'complete',
          ...message,
        })),
      );
    }
    // The session list is made from the keys of `transcripts`, so the refresh comes after they are
    // set and before the session is selected.
    await useAppStore.getState().refreshSessions();
    await useAppStore.getState().selectSession(id);
  },
  /** Shows the page in a plugin's theme with this sheet. */
  wear(css: string) {
    const id = 'plugin:acme.looks:dusk';
    const theme = { id, pluginId: 'acme.looks', label: 'Dusk', base: 'dark', css } as const;
    showTheme({ theme: id }, [theme], () => {});
  },
  tell(sessionId: string, event: AgentEvent) {
    useAppStore.getState().handleAgentEvent({ sessionId, ts: Date.now(), turnId: 'turn', event });
  },
};

export type ThreadPage = typeof thread;

Object.assign(window, { thread });
/**
 * The elements are nested and named by class for the imported stylesheet, and the shell gets the
 * height of the viewport. They replace whatever the body had.
 */
const pane = document.createElement('main');
pane.className = 'main-pane';
const place = document.createElement('div');
place.className = 'chat-surface session-panes';
pane.append(place);
const shell = document.createElement('div');
shell.className = 'app-shell';
shell.append(pane);
document.body.replaceChildren(shell);
shell.style.height = '100vh';
createRoot(place).render(createElement(Panes));
