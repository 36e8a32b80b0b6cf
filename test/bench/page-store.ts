// The part of the store's benchmark that runs in the page; see store.ts.
import type { AgentEvent, TranscriptMessage } from '#shared/chat';
import { IPC } from '#shared/ipc';
import { createAppStore } from '../../src/renderer/store/app-store.ts';

const MESSAGES = 1000;
const UPDATES = 20_000;
const TOOL_CALLS = 200;
const FRAMES = 100;
const SWITCHES = 40;

/** How long the script of each frame took, in milliseconds. */
type Frames = number[];

const createdAt = '2026-01-01T00:00:00.000Z';

/**
 * The text is made from the id, so messages with different ids have different contents. What is
 * passed in more comes last and wins over the defaults.
 */
const message = (id: string, more: Partial<TranscriptMessage> = {}): TranscriptMessage => ({
  id,
  role: 'assistant',
  content: `${id} says `.repeat(50),
  createdAt,
  status: 'complete',
  ...more,
});
const transcript = (session: string) =>
  Array.from({ length: MESSAGES }, (_, at) => message(`${session}${at}`));

/** Frames that come when they are called, so that their work can be timed. */
function holdFrames() {
  let waiting: FrameRequestCallback[] = [];
  // The new length of the list is returned as the id, which is never zero.
  window.requestAnimationFrame = (callback) => waiting.push(callback);
  // Cancelling drops all that waits, whatever id is given. That fits as long as no more than one
  // callback waits at a time.
  window.cancelAnimationFrame = () => {
    waiting = [];
  };
  return () => {
    // The list is taken away before it is worked through, so a callback that asks for another
    // frame waits for the next call.
    const callbacks = waiting;
    waiting = [];
    for (const callback of callbacks) callback(performance.now());
  };
}

/** Answers each session's latest page with new objects, as they come over the bridge. */
function answerPages() {
  const pages = new Map<string, object>();
  const page = (id: string) => {
    const messages = structuredClone(transcript(id));
    return { session: { id, mode: 'agent', messages, messageCount: MESSAGES, messageStart: 0 } };
  };
  const answers: Record<string, (request: { id: string }) => object> = {
    // A page made beforehand is handed out if there is one. The function returned below makes it,
    // which keeps building and cloning a thousand messages out of the timed part.
    [IPC.invoke.sessionGet]: ({ id }) => pages.get(id) ?? page(id),
    [IPC.invoke.plansPending]: () => ({ plans: [] }),
    [IPC.invoke.sessionList]: () => ({ sessions: [] }),
  };
  const invoke = async (channel: string, request: { id: string }) => ({
    ok: true,
    data: answers[channel]?.(request) ?? {},
  });
  Object.assign(window, { wexaDesktop: { invoke, on: () => () => {}, platform: 'linux' } });
  return (id: string) => pages.set(id, page(id));
}

function openSession() {
  // Every run gets a store of its own, so it does not begin with the messages of the run before.
  const { useAppStore: store } = createAppStore();
  const messages = transcript('s');
  store.setState({ activeSessionId: 's', messages, retainedSessionIds: ['s'] });
  const tell = (event: AgentEvent) =>
    store.getState().handleAgentEvent({ sessionId: 's', ts: Date.now(), event });
  // All these calls are started and none is ended, so each is still open when its updates arrive.
  for (let call = 0; call < TOOL_CALLS; call += 1) {
    tell({ type: 'tool_start', toolCallId: `call${call}`, toolName: 'Bash', args: {} });
  }
  return { store, tell };
}

/**
 * The message itself is empty each time; the new text comes only in deltaText, and the store has
 * to join the pieces.
 */
const delta = (): AgentEvent => ({
  type: 'message_update',
  stream: 'delta',
  message: message('reply', { content: '', status: 'streaming' }),
  deltaText: 'word ',
});

/** A reply of many pieces beside tool calls that all report; `perFrame` pieces come in a frame. */
function stream(draw: () => void, perFrame: number, { gathered }: { gathered: boolean }): Frames {
  const { store, tell } = openSession();
  const frames: Frames = [];
  for (let sent = 0; sent < UPDATES; ) {
    const began = performance.now();
    for (let piece = 0; piece < perFrame; piece += 1) {
      tell(delta());
      if (!gathered) draw();
    }
    for (let call = 0; call < TOOL_CALLS; call += 1) {
      const partialResult = { stdout: `line ${sent}` };
      tell({ type: 'tool_update', toolCallId: `call${call}`, partialResult });
      if (!gathered) draw();
    }
    // This draw is inside the timed part, as events that were gathered leave their work to it.
    draw();
    frames.push(performance.now() - began);
    // The number of pieces in a frame has to divide 20,000, or too many would be sent and the
    // check below would throw. With 200 there are 100 frames, with 20,000 a single one.
    sent += perFrame;
  }
  const reply = store.getState().messages.at(-1);
  // A figure counts only if no piece was lost, doubled or left waiting for a frame.
  if (reply?.content !== 'word '.repeat(UPDATES)) throw new Error('The reply is not whole');
  return frames;
}

/**
 * The two sessions take turns, so each switch leaves one for the other. Of the 40 switches the
 * first two are left out, which gives 38 times.
 */
async function switchSessions(prepare: (id: string) => void): Promise<Frames> {
  const { useAppStore: store } = createAppStore();
  const ids = ['a', 'b'];
  const sessions = ids.map((id) => ({
    id,
    title: id,
    mode: 'agent',
    providerId: 'p',
    modelId: 'm',
  }));
  store.setState({ sessions: sessions as never });
  const times: Frames = [];
  for (let turn = 0; turn < SWITCHES; turn += 1) {
    const id = ids[turn % ids.length] ?? '';
    // New objects are made for the session before the clock starts, so the store cannot recognise
    // its messages by identity.
    prepare(id);
    const began = performance.now();
    await store.getState().selectSession(id);
    // The first time reads them.
    if (turn >= ids.length) times.push(performance.now() - began);
  }
  return times;
}

Object.assign(window, {
  async measure() {
    // Frames and bridge are replaced before the first store is made. The runs then follow in the
    // order of the properties below. Nothing draws during the switches, so selecting a session
    // must finish without a frame.
    const draw = holdFrames();
    const prepare = answerPages();
    return {
      'every piece by itself': stream(draw, UPDATES / FRAMES, { gathered: false }),
      'once a frame': stream(draw, UPDATES / FRAMES, { gathered: true }),
      'all pieces in one frame': stream(draw, UPDATES, { gathered: true }),
      'switching between sessions': await switchSessions(prepare),
    };
  },
});
