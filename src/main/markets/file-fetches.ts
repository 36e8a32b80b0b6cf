import { open, rm } from 'node:fs/promises';
import type { Network } from '#main/network';
import { CodedError, messageOf } from '#shared/errors';
import type { FileToFetch, HostClient } from '#shared/host';
import { record } from '#shared/values';

const TOLD_EVERY_MS = 200;
/** A server that sends nothing for so long has given up. */
const SILENCE_MS = 30_000;

/** The failure for the user. A connection that fails says so only in its cause. */
function failureText(error: unknown): string {
  const cause = error instanceof Error ? record(error.cause) : undefined;
  const code = typeof cause?.code === 'string' ? ` (${cause.code})` : '';
  return cause ? `the server can't be reached${code}` : messageOf(error);
}

export interface FileFetches {
  /** Writes the file where host-core wants it, and tells what has come of it. Never fails. */
  start(host: Pick<HostClient, 'call'>, file: FileToFetch): Promise<void>;
  stop(fetchId: string): void;
}

/** Fetches files for host-core, which has no connections of its own. */
export function createFileFetches({ fetchPublic }: Pick<Network, 'fetchPublic'>): FileFetches {
  const running = new Map<string, AbortController>();

  async function fetchFile(
    { url, path, maxBytes }: FileToFetch,
    job: AbortController,
    tell: (receivedBytes: number, totalBytes?: number) => void,
  ): Promise<void> {
    let silence: NodeJS.Timeout | undefined;
    const stillHere = () => {
      clearTimeout(silence);
      const late = new CodedError('PLUGIN_NETWORK', 'the server has stopped sending');
      silence = setTimeout(() => job.abort(late), SILENCE_MS);
    };
    const tooLong = () => new CodedError('PLUGIN_NETWORK', 'the file is longer than allowed');
    try {
      stillHere();
      const response = await fetchPublic(url, { signal: job.signal });
      if (!response.ok || !response.body) {
        await response.body?.cancel();
        throw new CodedError('PLUGIN_NETWORK', `the server answered ${response.status}`);
      }
      const announced = Number(response.headers.get('content-length')) || undefined;
      if (announced && announced > maxBytes) throw tooLong();

      await using file = await open(path, 'w');
      let received = 0;
      let toldAt = 0;
      for await (const piece of response.body) {
        stillHere();
        received += piece.length;
        if (received > maxBytes) throw tooLong();
        await file.writeFile(piece);
        if (Date.now() - toldAt < TOLD_EVERY_MS) continue;
        toldAt = Date.now();
        tell(received, announced);
      }
    } catch (error) {
      job.abort();
      await rm(path, { force: true });
      throw error;
    } finally {
      clearTimeout(silence);
    }
  }

  return {
    async start(host, file) {
      const { fetchId } = file;
      const job = new AbortController();
      running.set(fetchId, job);
      const tell = (receivedBytes: number, totalBytes?: number) => {
        // A host-core that has gone waits for nothing any more.
        host
          .call('market.received', { fetchId, receivedBytes, totalBytes })
          .catch(() => job.abort());
      };
      const error = await fetchFile(file, job, tell).then(() => undefined, failureText);
      running.delete(fetchId);
      await host.call('market.fetched', { fetchId, ...(error && { error }) }).catch(() => {});
    },
    stop: (fetchId) => running.get(fetchId)?.abort(),
  };
}
