/*
 * Hands downloads to the desktop by notification and turns its later reports into one promise per
 * file. `fetch` puts its callbacks into `running` under a random id, and the two tasks find them
 * again by that id. A report of received bytes puts off the silence limit; the final report, an
 * abort or a minute of silence settles the promise and removes the entry.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { FileToFetch } from '#shared/host';
import type { Core } from '../../core.ts';
import { accept, type TaskHandlers } from '../../server/handlers.ts';
import { count, id, optionalText } from '../../server/params.ts';

/** The desktop tells of each file that comes; one that is silent for so long won't come. */
const SILENCE_MS = 60_000;

export interface FetchOptions {
  signal?: AbortSignal;
  onReceived?(receivedBytes: number, totalBytes?: number): void;
}

/** Has the desktop fetch files, since it knows the proxies and the rules of the network. */
export interface Fetches {
  /** Fails with "PLUGIN_NETWORK", or with "PLUGIN_CANCELLED" once the signal says so. */
  fetch(file: Omit<FileToFetch, 'fetchId'>, options?: FetchOptions): Promise<void>;
  tasks: TaskHandlers<'market.received' | 'market.fetched'>;
}

interface Running {
  received(receivedBytes: number, totalBytes?: number): void;
  end(error?: Error): void;
}

export const cancelled = () => new CodedError('PLUGIN_CANCELLED', 'the download was cancelled');

export function createFetches({ notify }: Pick<Core, 'notify'>): Fetches {
  const running = new Map<string, Running>();

  return {
    fetch: (file, { signal, onReceived } = {}) =>
      new Promise((resolve, reject) => {
        // An aborted signal fires no further event, so the listener below would wait in vain.
        if (signal?.aborted) return reject(cancelled());
        const fetchId = randomUUID();
        const stop = (error: Error) => {
          notify('market.stopFetch', { fetchId });
          end(error);
        };
        const giveUp = () => stop(new CodedError('PLUGIN_NETWORK', 'nothing comes any more'));
        const cancel = () => stop(cancelled());
        let timer = setTimeout(giveUp, SILENCE_MS);
        const end = (error?: Error) => {
          // Whichever end comes first clears timer, listener and entry, so a late report for this
          // id finds nothing to act on.
          clearTimeout(timer);
          signal?.removeEventListener('abort', cancel);
          running.delete(fetchId);
          if (error) reject(error);
          else resolve();
        };
        running.set(fetchId, {
          end,
          received(receivedBytes, totalBytes) {
            clearTimeout(timer);
            // The limit counts from the last report: a download of ten minutes goes on as long as
            // no gap reaches 60 seconds.
            timer = setTimeout(giveUp, SILENCE_MS);
            onReceived?.(receivedBytes, totalBytes);
          },
        });
        signal?.addEventListener('abort', cancel);
        // Sent last, so that even an immediate report finds its entry.
        notify('market.fetch', { ...file, fetchId });
      }),

    tasks: {
      'market.received': accept(
        z.object({ fetchId: id, receivedBytes: count, totalBytes: count.optional() }),
        ({ fetchId, receivedBytes, totalBytes }) => {
          running.get(fetchId)?.received(receivedBytes, totalBytes);
          return { ok: running.has(fetchId) };
        },
      ),
      'market.fetched': accept(
        z.object({ fetchId: id, error: optionalText }),
        ({ fetchId, error }) => {
          // Asked before `end`, which removes the entry and would make this false each time.
          const isAwaited = running.has(fetchId);
          running.get(fetchId)?.end(error ? new CodedError('PLUGIN_NETWORK', error) : undefined);
          return { ok: isAwaited };
        },
      ),
    },
  };
}
