import { IPC, type PushContract, type PushKey } from '#shared/ipc';
import type { MainEvents } from './events.ts';
import type { MainWindowState } from './state.ts';

/** Tells the main window's page something. Never fails; without a page it is lost. */
export type SendToRenderer = <Key extends keyof PushContract & PushKey>(
  key: Key,
  payload: PushContract[Key],
) => void;

export function createSendToRenderer(state: Pick<MainWindowState, 'mainWindow'>): SendToRenderer {
  return (key, payload) => {
    const window = state.mainWindow;
    if (!window || window.isDestroyed || window.page.isDestroyed) return;
    try {
      window.page.send(IPC.event[key], payload);
    } catch {
      // The page went away between the test and the sending.
    }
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
}
