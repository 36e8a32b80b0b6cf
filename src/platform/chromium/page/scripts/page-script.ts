import type { createCopies } from '#shared/copies';
import type { BridgeHost, KeyPress } from '../../../contract/pages.ts';
import type { makeAppLike } from './app-like-page.ts';
import type { askAboutKey, KeyQuestion } from './ask-about-key.ts';
import type { createBrowserKeys } from './browser-keys.ts';
import type { createChunkedSender, createChunkReader } from './chunked-sender.ts';
import type { createCrossing } from './crossing.ts';
import type { PageNavigateEvent, PageNode, PagePointerEvent, PageWindow } from './dom.ts';
import type { keepListeners } from './keep-listeners.ts';
import type { keyName } from './key-name.ts';
import type { MessageToPage, PageMessage } from './messages.ts';
import type { createNotices } from './notices.ts';
import type { tellPresses } from './presses.ts';
import type { tellRefusals } from './refusals.ts';
import type { keepTitleBar } from './title-bar.ts';

export interface PageScriptOptions extends KeyQuestion {
  platform: string;
  arguments: readonly string[];
  /** The binding that carries texts to the main process. */
  binding: string;
  /** The global function that takes texts from it. */
  receiver: string;
  /** The global variable in which a file waits for its path. */
  question: string;
  meet: string;
  inward: string;
  outward: string;
  /** The codes that the keys of signs have on an American keyboard. */
  codesBySign: Record<string, string>;
  /** Whether the user can close the page, and listeners may refuse. */
  canBeClosed: boolean;
  /** The window's title while the document has none. */
  title: string;
  /**
   * The part of the window's frame that the page has to draw; "forced" when the system draws it
   * unasked.
   */
  frame: 'none' | 'handle' | 'handle and edges' | 'forced';
}

export interface PageScriptTools {
  askAboutKey: typeof askAboutKey;
  createBrowserKeys: typeof createBrowserKeys;
  createCopies: typeof createCopies;
  createCrossing: typeof createCrossing;
  createChunkReader: typeof createChunkReader;
  createChunkedSender: typeof createChunkedSender;
  createNotices: typeof createNotices;
  makeAppLike: typeof makeAppLike;
  keepListeners: typeof keepListeners;
  keepTitleBar: typeof keepTitleBar;
  tellPresses: typeof tellPresses;
  tellRefusals: typeof tellRefusals;
  keyName: typeof keyName;
}

/**
 * Runs in every page, out of reach of the page's own scripts: speaks with the main process and
 * hosts the bridge script. Runs in pages as source text.
 */
export function pageScript(
  window: PageWindow & Record<string, unknown>,
  options: PageScriptOptions,
  tools: PageScriptTools,
  bridge: ((bridgeHost: BridgeHost) => void) | undefined,
): void {
  if (window.top !== window) return;
  tools.keepListeners(window);
  const copies = tools.createCopies();
  const binding = window[options.binding] as (text: string) => void;

  const sender = tools.createChunkedSender(binding, (next) => setTimeout(next));
  const post = (message: PageMessage) => sender.post(copies.encode(message));

  // A page may belong to anybody. What it asks lies in the memory of the main process, up to the answer.
  const MAX_REQUESTS = 1000;
  const MAX_LENGTH = 64 * 1024 * 1024;
  const requests = new Map<
    number,
    { length: number; resolve(value: unknown): void; reject(error: Error): void }
  >();
  let held: (() => void)[] = [];
  let length = 0;
  const mayAsk = () => requests.size < MAX_REQUESTS && length < MAX_LENGTH;
  const listeners = new Map<string, Set<{ call(payload: unknown): void }>>();
  let lastRequest = 0;
  let asksForKeys = false;
  let reserved: readonly string[] = [];
  let setStretched = (_stretched: boolean) => {};
  const notices = tools.createNotices(window, post);

  window[options.receiver] = tools.createChunkReader((text) => {
    for (const message of copies.decode(text) as MessageToPage[]) {
      if (message[0] === 'keys') {
        asksForKeys = message[1];
        continue;
      }
      if (message[0] === 'reserved') {
        reserved = message[1];
        continue;
      }
      if (message[0] === 'stretched') {
        setStretched(message[1]);
        continue;
      }
      if (message[0] === 'notify') {
        notices.show(message[1], message[2], message[3]);
        continue;
      }
      if (message[0] === 'unnotify') {
        notices.close(message[1]);
        continue;
      }
      const [kind, key, value] = message;
      if (kind === 'push') {
        for (const { call } of [...(listeners.get(key) ?? [])]) {
          try {
            call(value);
          } catch (error) {
            queueMicrotask(() => {
              throw error;
            });
          }
        }
        continue;
      }
      const request = requests.get(key);
      requests.delete(key);
      length -= request?.length ?? 0;
      if (kind === 'answer') request?.resolve(value);
      else request?.reject(new Error(value));
    }
    let sent = 0;
    for (; sent < held.length && mayAsk(); sent += 1) held[sent]?.();
    if (sent > 0) held = held.slice(sent);
  });

  post(['hello']);
  window.addEventListener('focus', () => post(['focus', true]));
  window.addEventListener('blur', () => post(['focus', false]));
  window.addEventListener('resize', () => post(['resize']));
  window.document.addEventListener('visibilitychange', () => {
    if (window.document.visibilityState === 'visible') post(['appear']);
  });
  tools.tellPresses(window, post);
  tools.tellRefusals(window, post);
  window.screen.addEventListener('change', () => post(['screen']));
  const dark = window.matchMedia('(prefers-color-scheme: dark)');
  dark.addEventListener('change', () => post(['dark', dark.matches]));
  post(['dark', dark.matches]);

  const keepsKey = (press: KeyPress) => {
    const { type, ...key } = press;
    if (reserved.includes(tools.keyName(key))) {
      if (type === 'down') post(['key', key]);
      return true;
    }
    return asksForKeys && tools.askAboutKey(window, options, press);
  };
  window.document.addEventListener('DOMContentLoaded', () => {
    const { document } = window;
    if (options.title) document.title ||= options.title;
    // The page's own buttons would be the second ones.
    if (options.frame === 'forced') document.documentElement?.setAttribute('data-frame', 'system');
    let told: string | undefined;
    const tell = () => {
      // The head is watched anew each time: the page may have written itself another one.
      changes.observe(document.head ?? document, {
        childList: true,
        characterData: true,
        subtree: true,
      });
      if (document.title === told) return;
      told = document.title;
      post(['title', told]);
    };
    const changes = new window.MutationObserver(tell);
    changes.observe(document, { childList: true });
    tell();
  });
  tools.makeAppLike(window, options, tools.createBrowserKeys(options.platform), post, keepsKey);
  if (options.frame === 'handle' || options.frame === 'handle and edges') {
    setStretched = tools.keepTitleBar(window, options.frame === 'handle and edges', post);
  }

  let port: PageNode | null | undefined;
  const meet = ({ relatedTarget }: PagePointerEvent) => {
    port = relatedTarget;
  };
  window.addEventListener(`${options.meet}-at`, meet, { once: true });
  window.dispatchEvent(new window.CustomEvent(options.meet));
  if (!port) throw new Error('the page has no end of the bridge');
  const crossing = tools.createCrossing(window, copies, port, options.outward, options.inward);
  crossing.offer('open', (address: string) => post(['open', address]));

  // Both are documents that nobody was asked about, made by a script of the page.
  const isMadeUp = (address: string) => /^(blob|about):/.test(address);
  window.navigation.addEventListener('navigate', (event: PageNavigateEvent) => {
    const { destination, downloadRequest } = event;
    if (downloadRequest === null && isMadeUp(destination.url)) event.preventDefault();
  });
  if (!bridge || isMadeUp(window.location.href)) return;

  bridge({
    platform: options.platform,
    arguments: options.arguments,
    expose: (name, api) => crossing.offer('expose', name, api),
    invoke: (channel, args) =>
      new Promise((resolve, reject) => {
        lastRequest += 1;
        const id = lastRequest;
        const message = copies.encode(['request', id, channel, args]);
        const ask = () => {
          requests.set(id, { length: message.length, resolve, reject });
          length += message.length;
          sender.post(message);
        };
        if (held.length === 0 && mayAsk()) ask();
        else held.push(ask);
      }),
    send: (channel, args) => post(['send', channel, args]),
    on(channel, listener) {
      let entry: { call: typeof listener } | undefined = { call: listener };
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known);
      known.add(entry);
      return () => {
        if (entry) known.delete(entry);
        // Listeners often know the function that ends them. A circle between two worlds is never
        // collected, so it is cut here.
        entry = undefined;
      };
    },
    pathOfFile(file) {
      if (!(file instanceof window.File)) return '';
      // Only the debugger can see the path, and only a page that stands still can wait for it.
      const question = { file, path: '' };
      window[options.question] = question;
      // biome-ignore lint/suspicious/noDebugger: this is how the main process is asked
      debugger;
      delete window[options.question];
      return question.path;
    },
  });
}
