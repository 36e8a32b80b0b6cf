import type { TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { Core } from '../core.ts';

/**
 * Messages that do not fit into the request that needs them, and so come before it in several. They
 * are kept in memory only: when the program ends meanwhile, nothing is half done.
 */
export interface SentAhead {
  /** Adds messages to those of the same delivery. */
  add(delivery: string, messages: readonly TranscriptMessage[]): void;
  /** All messages of a request with a delivery, if it has one. */
  with(delivery: string | undefined, last: TranscriptMessage[]): TranscriptMessage[];
}

/** Answers that nobody has asked for by then are dropped. */
const FORGOTTEN_MS = 5 * 60_000;

export function createSentAhead({ now }: Pick<Core, 'now'>): SentAhead {
  const deliveries = new Map<string, { messages: TranscriptMessage[]; at: number }>();

  return {
    add(delivery, messages) {
      const at = now().getTime();
      for (const [id, waiting] of deliveries) {
        if (at - waiting.at > FORGOTTEN_MS) deliveries.delete(id);
      }
      const earlier = deliveries.get(delivery)?.messages ?? [];
      deliveries.set(delivery, { messages: [...earlier, ...messages], at });
    },
    with(delivery, last) {
      if (!delivery) return last;
      const sent = deliveries.get(delivery);
      deliveries.delete(delivery);
      if (sent) return [...sent.messages, ...last];
      throw new CodedError('CONFLICT', 'the messages that were sent ahead are gone');
    },
  };
}
