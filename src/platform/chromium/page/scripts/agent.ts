import type { BridgeHost } from '../../../contract/pages.ts';
import type { createCopies } from '../../../support/copies.ts';
import type { createCrossing } from './crossing.ts';
import type { PageEvent, PageNode, PageWindow } from './dom.ts';

export interface AgentOptions {
  platform: string;
  arguments: readonly string[];
  /** The binding that carries texts to the main process. */
  binding: string;
  /** The global function that takes texts from it. */
  receiver: string;
  meet: string;
  inward: string;
  outward: string;
}

/** Messages to the main process, as lists that begin with their kind. */
export type PageMessage =
  | ['hello']
  | ['request', id: number, channel: string, args: unknown[]]
  | ['send', channel: string, args: unknown[]]
  | ['focus', focused: boolean]
  | ['dark', prefersDark: boolean]
  | ['resize'];

/** Messages to the page. */
export type HostMessage =
  | ['answer', id: number, value: unknown]
  | ['failure', id: number, message: string]
  | ['push', channel: string, payload: unknown];

/**
 * Runs in every page, out of reach of the page's own scripts: speaks with the main process and
 * hosts the bridge script. Runs in pages as source text.
 */
export function agent(
  window: PageWindow & Record<string, unknown>,
  options: AgentOptions,
  tools: { createCopies: typeof createCopies; createCrossing: typeof createCrossing },
  bridge: ((bridgeHost: BridgeHost) => void) | undefined,
): void {
  if (window.top !== window) return;
  const copies = tools.createCopies();
  const binding = window[options.binding] as (text: string) => void;

  // All that one task has to say travels in one message: it is the number of messages that costs.
  let outbox: string[] = [];
  const post = (message: PageMessage) => {
    if (outbox.push(copies.encode(message)) > 1) return;
    queueMicrotask(() => {
      const texts = outbox;
      outbox = [];
      binding(`[${texts.join(',')}]`);
    });
  };

  const requests = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<{ call(payload: unknown): void }>>();
  let lastRequest = 0;

  window[options.receiver] = (text: string) => {
    for (const [kind, key, value] of copies.decode(text) as HostMessage[]) {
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
      if (kind === 'answer') request?.resolve(value);
      else request?.reject(new Error(value));
    }
  };

  window.addEventListener('focus', () => post(['focus', true]));
  window.addEventListener('blur', () => post(['focus', false]));
  window.addEventListener('resize', () => post(['resize']));
  post(['hello']);
  const dark = window.matchMedia('(prefers-color-scheme: dark)');
  dark.addEventListener('change', () => post(['dark', dark.matches]));
  post(['dark', dark.matches]);
  if (!bridge) return;

  let port: PageNode | null | undefined;
  const meet = ({ relatedTarget }: PageEvent) => {
    port = relatedTarget;
  };
  window.addEventListener(`${options.meet}-at`, meet, { once: true });
  window.dispatchEvent(new window.CustomEvent(options.meet));
  if (!port) throw new Error('the page has no end of the bridge');
  const crossing = tools.createCrossing(window, copies, port, options.outward, options.inward);

  bridge({
    platform: options.platform,
    arguments: options.arguments,
    expose: (name, api) => crossing.offer(name, api),
    invoke: (channel, args) =>
      new Promise((resolve, reject) => {
        lastRequest += 1;
        requests.set(lastRequest, { resolve, reject });
        post(['request', lastRequest, channel, args]);
      }),
    send: (channel, args) => post(['send', channel, args]),
    on(channel, listener) {
      const entry = { call: listener };
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known);
      known.add(entry);
      return () => known.delete(entry);
    },
    pathOfFile: () => '',
  });
}
