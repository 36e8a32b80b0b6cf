// Not through the door: the rest of the contract speaks of what a page does not know.

import { LOCALE_ARGUMENT_PREFIX, SERVICE_ARGUMENT_PREFIX } from '#shared/app';
import { IPC, IPC_WHITELIST, type WexaDesktop } from '#shared/ipc';
import type { BridgeHost } from '../platform/contract/pages.ts';

declare const bridgeHost: BridgeHost;

function assertChannel(channel: unknown): asserts channel is string {
  if (!IPC_WHITELIST.has(channel as string)) {
    throw new Error(`IPC channel not allowed: ${String(channel)}`);
  }
}

/** The page cannot ask for these itself: its window is told when it is made. */
const argument = (name: string) =>
  bridgeHost.arguments.find((text) => text.startsWith(name))?.slice(name.length);

// Read by the shared rules about the service, in every process. The page has globals of its own.
bridgeHost.expose('TESSARY_SERVICE_URL', argument(SERVICE_ARGUMENT_PREFIX) ?? '');

const wexaDesktop = {
  channels: IPC,
  platform: bridgeHost.platform,
  locale: argument(LOCALE_ARGUMENT_PREFIX),
  async invoke(channel: unknown, ...args: unknown[]) {
    assertChannel(channel);
    return bridgeHost.invoke(channel, args);
  },
  on(channel: unknown, listener: (payload: unknown) => void) {
    assertChannel(channel);
    return bridgeHost.on(channel, listener);
  },
  getDroppedFilePath(file: unknown) {
    try {
      return bridgeHost.pathOfFile(file) || null;
    } catch {
      return null;
    }
  },
};

// The channels are checked above; what each carries is what the types of the page say.
bridgeHost.expose('wexaDesktop', wexaDesktop as unknown as WexaDesktop);
