// Not through the doors: a plugin's page carries nothing that it does not use.

import type { BridgeHost } from '../platform/contract/pages.ts';
import { PLUGIN_PAGE_CHANNELS, pluginPageEvent } from '../shared/plugins/page-bridge.ts';
import { dressPage } from './plugin-page/chrome.ts';

declare const bridgeHost: BridgeHost;

const { invoke, send, drop } = PLUGIN_PAGE_CHANNELS;

function pathOf(file: unknown): string | null {
  try {
    return bridgeHost.pathOfFile(file) || null;
  } catch {
    return null;
  }
}

/** All that a plugin's page has of the application. */
bridgeHost.expose('pluginBridge', {
  invoke: (channel: unknown, payload: unknown = {}) =>
    bridgeHost.invoke(invoke, [channel, payload]),
  /** For pages that do not wait: the call is on its way, and a failure shows in the log alone. */
  send(channel: unknown, payload: unknown = {}) {
    void bridgeHost.invoke(send, [channel, payload]);
    return { ok: true, accepted: true };
  },
  on: (event: unknown, handler: (payload: unknown) => void) =>
    bridgeHost.on(pluginPageEvent(String(event)), (payload) => handler(payload)),
  getDroppedFilePath: pathOf,
});

// Told before the page's own listeners run: the page can register a file at once.
window.addEventListener(
  'drop',
  ({ dataTransfer, isTrusted }) => {
    if (!isTrusted) return;
    const paths = [...(dataTransfer?.files ?? [])].map(pathOf).filter((path) => path !== null);
    if (paths.length > 0) bridgeHost.send(drop, [paths]);
  },
  { capture: true },
);

dressPage(bridgeHost);
