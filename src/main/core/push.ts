import { IPC, IPC_WHITELIST, type PushChannel, type PushContract, type PushKey } from '#shared/ipc';
import type { MainWindowState } from './state.ts';

type Payload<Key extends PushKey> = Key extends keyof PushContract ? PushContract[Key] : unknown;

/** Tells the main window's page something. Never fails; without a page it is lost. */
export type SendToRenderer = <Key extends PushKey>(key: Key, payload: Payload<Key>) => void;

export interface PushOptions {
  state: Pick<MainWindowState, 'mainWindow'>;
  /** Sees every push, in the order of these functions, also when there is no window. */
  observers: ((channel: PushChannel, payload: unknown) => void)[];
}

export function createSendToRenderer({ state, observers }: PushOptions): SendToRenderer {
  return (key, payload) => {
    const channel = IPC.event[key];
    for (const observe of observers) observe(channel, payload);
    const window = state.mainWindow;
    if (!IPC_WHITELIST.has(channel) || !window || window.isDestroyed || window.page.isDestroyed) {
      return;
    }
    try {
      window.page.send(channel, payload);
    } catch {
      // The page went away between the test and the sending.
    }
  };
}
