import { type AgentEventEnvelope, mergeQueuedMessageUpdates } from '#shared/chat';
import { IPC, type PushContract, type PushKey } from '#shared/ipc';
import type { MainEvents } from './events.ts';
import type { MainWindowState } from './state.ts';

/** Tells the main window's page something. Never fails; without a page it is lost. */
export type SendToRenderer = <Key extends PushKey>(key: Key, payload: PushContract[Key]) => void;

/** The words of a reply go out together that come within this time. */
const GATHER_MS = 50;

export function createSendToRenderer(state: Pick<MainWindowState, 'mainWindow'>): SendToRenderer {
  return gatherWords((key, payload) => {
    const window = state.mainWindow;
    if (!window || window.isDestroyed || window.page.isDestroyed) return;
    try {
      window.page.send(IPC.event[key], payload);
    } catch {
      // The page went away between the test and the sending.
    }
  });
}

/** Sends the words of a reply in fewer pieces, and nothing in another order. */
export function gatherWords(send: SendToRenderer): SendToRenderer {
  /** Additions to replies since the last sending, by the message. */
  const gathered = new Map<string, AgentEventEnvelope>();
  let timer: NodeJS.Timeout | undefined;

  const sendGathered = () => {
    for (const envelope of gathered.values()) send('agentMessage', envelope);
    gathered.clear();
  };

  const pause = () => {
    timer = setTimeout(() => {
      timer = undefined;
      if (gathered.size === 0) return;
      sendGathered();
      pause();
    }, GATHER_MS).unref();
  };

  function sendUpdate(envelope: AgentEventEnvelope, messageId: string): void {
    if (!timer) {
      send('agentMessage', envelope);
      pause();
      return;
    }
    const name = `${envelope.sessionId}:${messageId}`;
    const earlier = gathered.get(name);
    gathered.set(name, earlier ? mergeQueuedMessageUpdates(earlier, envelope) : envelope);
  }

  return (key, payload) => {
    const envelope = key === 'agentMessage' ? (payload as AgentEventEnvelope) : undefined;
    if (envelope?.event.type === 'message_update') {
      sendUpdate(envelope, envelope.event.message.id);
      return;
    }
    // Everything else comes after the words that were said before it.
    sendGathered();
    send(key, payload);
  };
}

/** The page follows everything that happens, except what it has an answer to. */
export function tellPage(events: MainEvents, sendToRenderer: SendToRenderer): void {
  events.agent.event(({ envelope }) => sendToRenderer('agentMessage', envelope));
  events.plans.event((change) => sendToRenderer('plansChanged', change));
  events.sessions.event(({ isAnswered, ...change }) => {
    if (!isAnswered) sendToRenderer('sessionsChanged', change);
  });
  events.notifications.event(({ notification }) => {
    if (notification) sendToRenderer('notificationChanged', { notification });
  });
  events.backends.event((status) => sendToRenderer('hostStatus', status));
  events.storage.event((status) => sendToRenderer('storageStatus', status));
  events.plugins.event((change) => sendToRenderer('pluginChanged', change));
  events.browser.event((state) => sendToRenderer('browserState', state));
}
