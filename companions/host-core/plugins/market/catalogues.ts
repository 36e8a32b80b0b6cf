import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '#shared/errors';
import { onceReleased } from '#shared/files';
import type { AppSettings } from '#shared/settings';
import { type CataloguePlugin, parseCatalogue } from './catalogue.ts';
import type { Fetches } from './fetches.ts';
import { catalogueAddress } from './sources.ts';

const MAX_BYTES = 16 * 1024 * 1024;
/** An older one is read anew where somebody asks for the latest. */
const FRESH_MS = 60 * 60 * 1000;

export interface Catalogue {
  address: string;
  plugins: Map<string, CataloguePlugin>;
}

/** The catalogue of the user's choice. The last one read is kept, also over a restart. */
export interface Catalogues {
  /** Read from the network only when there is none. */
  current(): Promise<Catalogue>;
  /** Read anew, or unless it is fresh. What was there stays when that fails. */
  refresh(force: boolean): Promise<Catalogue>;
  /** The last one read, if there is one; never fails. */
  known(): Promise<Catalogue | undefined>;
}

export function createCatalogues({
  folder,
  fetches,
  settings,
}: {
  folder: string;
  fetches: Pick<Fetches, 'fetch'>;
  settings: { read(): AppSettings };
}): Catalogues {
  let last: Catalogue | undefined;

  const chosen = (): string => {
    const address = catalogueAddress(settings.read());
    if (address) return address;
    throw new CodedError('PLUGIN_MARKET_NO_SOURCE', 'the address of the catalogue is missing');
  };
  const fileOf = (address: string) =>
    join(folder, `${createHash('sha256').update(address).digest('hex').slice(0, 16)}.json`);

  const take = (address: string, json: string) => {
    last = { address, plugins: parseCatalogue(json) };
    return last;
  };

  async function download(address: string): Promise<Catalogue> {
    await mkdir(folder, { recursive: true });
    const path = join(folder, `${randomUUID()}.part`);
    try {
      await fetches.fetch({ url: address, path, maxBytes: MAX_BYTES });
      const catalogue = take(address, await readFile(path, 'utf8'));
      await onceReleased(() => rename(path, fileOf(address)));
      return catalogue;
    } finally {
      await rm(path, { force: true });
    }
  }

  async function stored(address: string): Promise<Catalogue | undefined> {
    if (last?.address === address) return last;
    const json = await readFile(fileOf(address), 'utf8').catch(() => undefined);
    return json === undefined ? undefined : take(address, json);
  }

  return {
    async known() {
      const address = catalogueAddress(settings.read());
      return address ? stored(address).catch(() => undefined) : undefined;
    },
    async current() {
      const address = chosen();
      return (await stored(address).catch(() => undefined)) ?? download(address);
    },
    async refresh(force) {
      const address = chosen();
      const written = await stat(fileOf(address)).catch(() => undefined);
      const isFresh = written && Date.now() - written.mtimeMs < FRESH_MS;
      const kept = force || !isFresh ? undefined : await stored(address).catch(() => undefined);
      return kept ?? download(address);
    },
  };
}
