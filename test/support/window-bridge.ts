import { vi } from 'vitest';
import { CodedError } from '#shared/errors';
import {
  IPC,
  type IpcResult,
  type PushContract,
  type PushKey,
  type RequestAnswer,
  type RequestArgs,
  type RequestKey,
  wrap,
} from '#shared/ipc';

type Handler = (...args: unknown[]) => unknown;

/** Answers of the main process, by request; each may wait or fail. */
export type Script = {
  [Key in RequestKey]?: (
    ...args: RequestArgs<Key>
  ) => RequestAnswer<Key> | Promise<RequestAnswer<Key>>;
};

const keysByChannel = new Map<string, string>(
  [...Object.entries(IPC.invoke), ...Object.entries(IPC.event)].map(([key, channel]) => [
    channel,
    key,
  ]),
);

/**
 * Puts a window bridge in place whose other end is a script. What the script does not know answers
 * as an area that is still to come.
 */
export function installWindowBridge(script: Script = {}) {
  const calls: [key: string, ...args: unknown[]][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();

  vi.stubGlobal('wexaDesktop', {
    channels: IPC,
    platform: 'linux',
    locale: 'en-US',
    invoke(channel: string, ...args: unknown[]): Promise<IpcResult> {
      const key = keysByChannel.get(channel) ?? channel;
      // Values that cross the bridge are copied, so later changes do not travel.
      const sent = structuredClone(args);
      calls.push([key, ...sent]);
      return wrap(async () => {
        const handler = (script as Record<string, Handler | undefined>)[key];
        if (!handler) throw new CodedError('UNSUPPORTED', `${key} is not scripted`);
        return structuredClone(await handler(...sent));
      });
    },
    on(channel: string, listener: (payload: unknown) => void) {
      const key = keysByChannel.get(channel) ?? channel;
      const heard = listeners.get(key) ?? new Set();
      listeners.set(key, heard.add(listener));
      return () => heard.delete(listener);
    },
    getDroppedFilePath: () => null,
  });

  return {
    /** May be changed at any time. */
    script,
    calls,
    /** The arguments of each call of a request. */
    sent: <Key extends RequestKey>(key: Key) =>
      calls.filter(([called]) => called === key).map(([, ...args]) => args),
    push<Key extends PushKey>(key: Key, payload: PushContract[Key]) {
      for (const listener of [...(listeners.get(key) ?? [])]) listener(payload);
    },
  };
}
