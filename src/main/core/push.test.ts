/*
 * Checks the way from an event to the page: `tellPage` picks what is passed on, and
 * `createSendToRenderer` gathers the pieces of replies. Fake timers and a window that merely
 * records what it is sent make the order and the moment of each sending visible.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ShellWindow } from '#platform';
import type { AgentEvent, TranscriptMessage } from '#shared/chat';
import {
  createMainEvents,
  createMainProcessState,
  createSendToRenderer,
  tellPage,
} from './index.ts';

it('tells the page what happens, but not what it is answered anyway', () => {
  const events = createMainEvents();
  const send = vi.fn();
  tellPage(events, send);
  events.sessions.emit({ reason: 'rename', isAnswered: true });
  // Without a new notification in it, a change of the inbox isn't passed on either.
  events.notifications.emit({});
  expect(send).not.toHaveBeenCalled();
  events.sessions.emit({ reason: 'session.collaboration' });
  expect(send.mock.calls).toEqual([['sessionsChanged', { reason: 'session.collaboration' }]]);
});

it('gathers the words of a reply, and sends them before anything else', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const state = createMainProcessState(false);
  const sent: unknown[] = [];
  const page = { send: (_channel: string, payload: unknown) => sent.push(payload) };
  state.mainWindow = { page } as unknown as ShellWindow;
  const send = createSendToRenderer(state);
  const tell = (event: AgentEvent) => send('agentMessage', { sessionId: 's', ts: 0, event });
  const message: TranscriptMessage = {
    id: 'm',
    role: 'assistant',
    content: '',
    createdAt: '',
    status: 'streaming',
  };
  const say = (deltaText: string, id = 'm') =>
    tell({ type: 'message_update', stream: 'delta', deltaText, message: { ...message, id } });
  /** Takes the events that the page has heard since the last call. */
  const heard = () =>
    sent.splice(0).map((payload) => {
      const { event } = payload as { event: AgentEvent };
      return event.type === 'message_update' ? event.deltaText : event.type;
    });

  // The first word goes out at once and starts the 50 ms pause; the other two are merged under
  // their message.
  for (const word of ['one', ' two', ' three']) say(word);
  say('other', 'n');
  expect(heard()).toEqual(['one']);
  vi.advanceTimersByTime(50);
  expect(heard()).toEqual([' two three', 'other']);
  // The last sending began another pause, so this word is held until `agent_end` pushes it out
  // first.
  say(' four');
  tell({ type: 'agent_end' });
  expect(heard()).toEqual([' four', 'agent_end']);
  // The pause ends with nothing gathered and no new one begins, so 'five' goes out at once.
  vi.advanceTimersByTime(100);
  expect(heard()).toEqual([]);
  say('five');
  expect(heard()).toEqual(['five']);
});
