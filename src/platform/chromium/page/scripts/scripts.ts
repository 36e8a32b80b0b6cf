import { createCopies } from '#shared/copies';
import { KEYS_BY_SIGN } from '#shared/keys';
import { makeAppLike } from './app-like-page.ts';
import { askAboutKey } from './ask-about-key.ts';
import { createBrowserKeys } from './browser-keys.ts';
import { createChunkedSender, createChunkReader } from './chunked-sender.ts';
import { createCrossing } from './crossing.ts';
import { type FrameScriptOptions, frameScript } from './frame-script.ts';
import { keepListeners } from './keep-listeners.ts';
import { keyName } from './key-name.ts';
import { KEY_IS_KEPT, KEY_PATH, SECRET_HEADER } from './messages.ts';
import { createNotices } from './notices.ts';
import { type PageScriptOptions, pageScript } from './page-script.ts';
import { tellPresses } from './presses.ts';
import { tellRefusals } from './refusals.ts';
import { relay } from './relay.ts';
import { keepTitleBar } from './title-bar.ts';

const NAMES = { meet: 'shell-meet', inward: 'inward', outward: 'outward' };
const KEYS = {
  keyPath: KEY_PATH,
  keyIsKept: KEY_IS_KEPT,
  secretHeader: SECRET_HEADER,
  // A blank is the same with Shift.
  codesBySign: Object.fromEntries([...KEYS_BY_SIGN].filter(([sign]) => sign !== ' ')),
};

const sources = (functions: object) =>
  `{ ${Object.entries(functions)
    .map(([name, source]) => `${name}: ${source}`)
    .join(',\n')} }`;
const RELAY_TOOLS = sources({ createCopies, createCrossing });
const FRAME_SCRIPT_TOOLS = sources({
  askAboutKey,
  createBrowserKeys,
  keepListeners,
  makeAppLike,
  tellPresses,
});
const PAGE_SCRIPT_TOOLS = sources({
  askAboutKey,
  createBrowserKeys,
  createCopies,
  createCrossing,
  createChunkReader,
  createChunkedSender,
  createNotices,
  makeAppLike,
  keepListeners,
  keepTitleBar,
  tellPresses,
  tellRefusals,
  keyName,
});

/** Runs among the page's own scripts. */
export const relaySource = `(${relay})(globalThis, ${JSON.stringify(NAMES)}, ${RELAY_TOOLS});`;

/**
 * Runs in every frame of pages from elsewhere. Connections between machines heed no policy, so there
 * are none.
 */
export const withoutPeersSource = `for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) {
  delete globalThis[name];
}`;

/** Runs in a world of its own. The bridge script finds its host in the variable `bridgeHost`. */
export function pageScriptSource(
  options: Omit<PageScriptOptions, keyof typeof NAMES | keyof typeof KEYS>,
  bridge: string | undefined,
): string {
  const host = bridge === undefined ? 'undefined' : `function (bridgeHost) {\n${bridge}\n}`;
  return `(${pageScript})(globalThis, ${JSON.stringify({ ...options, ...NAMES, ...KEYS })}, ${PAGE_SCRIPT_TOOLS}, ${host});`;
}

/** Runs in the same world of each frame within a page. */
export const frameScriptSource = (options: Omit<FrameScriptOptions, keyof typeof KEYS>): string =>
  `(${frameScript})(globalThis, ${JSON.stringify({ ...options, ...KEYS })}, ${FRAME_SCRIPT_TOOLS});`;
