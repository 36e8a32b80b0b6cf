/*
 * Routes calls from pages by channel name. `request` goes to the channel's one handler and returns
 * its answer; `message` goes to every listener of the channel and returns nothing.
 */
import { CodedError } from '#shared/errors';
import type { Unsubscribe } from '../contract/events.ts';
import type { PageRequests, RequestSender } from '../contract/pages.ts';
import { Emitter } from './emitter.ts';

type Handler = (sender: RequestSender, ...args: unknown[]) => unknown;

/** The channels that pages may call, whatever carries the calls. */
export class RequestTable implements PageRequests {
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Emitter<{ sender: RequestSender; args: unknown[] }>>();

  handle(channel: string, handler: Handler): Unsubscribe {
    if (this.#handlers.has(channel)) {
      throw new CodedError('CONFLICT', `a handler for ${channel} is registered already`);
    }
    this.#handlers.set(channel, handler);
    return () => {
      // An old unsubscribe, called again after another handler has taken the channel, leaves that
      // one in place.
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel);
    };
  }

  listen(channel: string, listener: Handler): Unsubscribe {
    const messages = this.#listeners.get(channel) ?? new Emitter();
    this.#listeners.set(channel, messages);
    return messages.event(({ sender, args }) => listener(sender, ...args));
  }

  async request(sender: RequestSender, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new CodedError('NOT_FOUND', `no handler is registered for ${channel}`);
    // Because the method is async, a handler's throw becomes a rejection, like the missing handler
    // above.
    return handler(sender, ...args);
  }

  message(sender: RequestSender, channel: string, args: unknown[]): void {
    // A message on a channel without listeners is dropped.
    this.#listeners.get(channel)?.emit({ sender, args });
  }
}
