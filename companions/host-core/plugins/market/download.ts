/*
 * Gets a plugin package by trying its addresses in order until the bytes from one have the
 * expected SHA-256 hash. Each attempt writes to a part file through `fetches`, reads it back whole
 * and checks it, telling progress on the way. A failed attempt is noted and the next address gets
 * its turn, while a cancellation is passed on at once.
 */
import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { removeLeftover } from '#node/files';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type {
  InstallMirrorAttempt,
  MarketPluginVersion,
  PluginInstallProgress,
} from '#shared/host';
import type { Fetches } from './fetches.ts';

const TOLD_EVERY_MS = 200;

export interface DownloadOptions {
  fetches: Pick<Fetches, 'fetch'>;
  /** The folder for the file until it is read. */
  folder: string;
  version: MarketPluginVersion;
  /** Asked one after the other. */
  addresses: readonly string[];
  maxBytes: number;
  signal: AbortSignal;
  tell(progress: Omit<PluginInstallProgress, 'pluginId'>): void;
}

/**
 * Answers a package's bytes once they have the hash that the catalogue names; nobody reads them
 * before. Fails like the last address when all fail.
 */
export async function downloadPackage({
  fetches,
  folder,
  version: { shasum, sizeBytes },
  addresses,
  maxBytes,
  signal,
  tell,
}: DownloadOptions): Promise<Buffer> {
  const tried: InstallMirrorAttempt[] = [];
  // Stays the answer when `addresses` is empty, since the loop then never runs.
  let failure: unknown = new CodedError('PLUGIN_MARKET_NOT_PUBLISHED', 'there is no package');
  const path = join(folder, `${randomUUID()}.part`);
  await mkdir(folder, { recursive: true });
  for (const [index, url] of addresses.entries()) {
    const attempt = {
      source: new URL(url).hostname,
      attempt: index + 1,
      attempts: addresses.length,
      ...(tried.length > 0 && { tried: [...tried] }),
    };
    // Zero lets the first report of each address through; later ones wait until 200 ms have
    // passed.
    let toldAt = 0;
    try {
      tell({ phase: 'download', ...attempt });
      await fetches.fetch(
        { url, path, maxBytes },
        {
          signal,
          // The size from the catalogue stands in when the report names no total.
          onReceived(receivedBytes, totalBytes = sizeBytes) {
            if (Date.now() - toldAt < TOLD_EVERY_MS) return;
            toldAt = Date.now();
            tell({ phase: 'download', ...attempt, receivedBytes, totalBytes });
          },
        },
      );
      tell({ phase: 'verify', ...attempt });
      const bytes = await readFile(path);
      if (createHash('sha256').update(bytes).digest('hex') === shasum) return bytes;
      throw new CodedError('PLUGIN_INTEGRITY', 'the package is not the one that was published');
    } catch (error) {
      // Otherwise the next address would be asked although the user has given up.
      if (stableCode(error) === 'PLUGIN_CANCELLED') throw error;
      failure = error;
      tried.push({ source: attempt.source, url, error: messageOf(error) });
    } finally {
      // The next address writes to the same path, so it must be free again.
      await removeLeftover(path);
    }
  }
  tell({ phase: 'download', error: messageOf(failure), tried });
  throw failure;
}
