// Not through the door: the rest of the contract speaks of what a page does not know.

import { IPC, IPC_WHITELIST, type WexaDesktop } from '#shared/ipc';
import type { BridgeHost } from '../platform/contract/pages.ts';

declare const bridgeHost: BridgeHost;

const LOCALE_ARGUMENT_PREFIX = '--wexa-desktop-locale=';

function assertChannel(channel: unknown): asserts channel is string {
  if (!IPC_WHITELIST.has(channel as string)) {
    throw new Error(`IPC channel not allowed: ${String(channel)}`);
  }
}

/** The window cannot ask for the locale itself: it is told when it is made. */
function readOsLocale(): string | undefined {
  return bridgeHost.arguments
    .find((argument) => argument.startsWith(LOCALE_ARGUMENT_PREFIX))
    ?.slice(LOCALE_ARGUMENT_PREFIX.length);
}

const wexaDesktop = {
  channels: IPC,
  platform: bridgeHost.platform,
  locale: readOsLocale(),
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
