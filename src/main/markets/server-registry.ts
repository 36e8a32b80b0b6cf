import type { McpCatalogEntry, McpMarketSource } from '#shared/catalogues';
import { record, trimmed } from '#shared/values';
import { createAnswerCache } from './answer-cache.ts';
import type { ReadPublic } from './read-public.ts';
import { mapRegistryServer } from './server-records.ts';
import { type MarketAnswer, sourceKey } from './sources.ts';

const PAGE_SIZE = 100;
/**
 * Pages that are read at once, first and when more is wanted. For a query it is one: the best come
 * first.
 */
const INITIAL_PAGES = 2;
const MORE_PAGES = 10;
const MAX_CACHED_ENTRIES = 2000;

/** The part of a registry's answer to one query that was read so far. */
interface RegistryPageState {
  entries: Map<string, McpCatalogEntry>;
  cursor?: string;
  exhausted: boolean;
  /** Why the last pages could not be read. */
  problem?: unknown;
  reading?: Promise<void>;
}

export interface ServerQuery {
  /** Empty for any server. */
  words: string;
  more: boolean;
}

/** Reads registries of servers, page by page. */
export function createServerRegistries(readPublic: ReadPublic) {
  const listings = createAnswerCache<RegistryPageState>();

  async function readPage(
    { id, url }: McpMarketSource,
    words: string,
    listing: RegistryPageState,
    signal: AbortSignal,
  ): Promise<void> {
    const address = new URL(url);
    const { searchParams } = address;
    searchParams.set('version', 'latest');
    searchParams.set('limit', String(PAGE_SIZE));
    if (words) searchParams.set('search', words);
    if (listing.cursor) searchParams.set('cursor', listing.cursor);
    const page = record(JSON.parse(await readPublic(address.href, { signal, chosenBy: 'user' })));
    if (!page) throw new Error('the answer is no page of a registry');

    for (const server of Array.isArray(page.servers) ? page.servers : []) {
      const entry = mapRegistryServer(server);
      if (!entry || listing.entries.has(entry.id)) continue;
      if (listing.entries.size < MAX_CACHED_ENTRIES) {
        listing.entries.set(entry.id, { ...entry, sourceId: id });
      }
    }
    const cursor = trimmed(record(page.metadata)?.nextCursor);
    listing.exhausted =
      !cursor || cursor === listing.cursor || listing.entries.size === MAX_CACHED_ENTRIES;
    listing.cursor = cursor;
  }

  /** Fails only where nothing was read at all: what is there can be shown. */
  async function extendRegistry(
    source: McpMarketSource,
    words: string,
    listing: RegistryPageState,
    pages: number,
    signal: AbortSignal,
  ): Promise<void> {
    listing.problem = undefined;
    for (let page = 0; page < pages && !listing.exhausted; page += 1) {
      try {
        await readPage(source, words, listing, signal);
      } catch (error) {
        if (listing.entries.size === 0) throw error;
        // When the time is over after some pages, the rest can wait until more is wanted.
        if (page === 0 || !signal.aborted) listing.problem = error;
        return;
      }
    }
  }

  return async (
    source: McpMarketSource,
    { words, more }: ServerQuery,
    signal: AbortSignal,
  ): Promise<MarketAnswer<McpCatalogEntry>> => {
    const key = `${sourceKey(source)}|${words}`;
    const open = async () => {
      const listing: RegistryPageState = { entries: new Map(), exhausted: false };
      await extendRegistry(source, words, listing, words ? 1 : INITIAL_PAGES, signal);
      return listing;
    };
    const listing = await (listings.get(key) ?? listings.keep(key, open()));
    if (more && !listing.exhausted) {
      const pages = words ? 1 : MORE_PAGES;
      listing.reading ??= extendRegistry(source, words, listing, pages, signal).finally(() => {
        listing.reading = undefined;
        void listings.keep(key, Promise.resolve(listing));
      });
    }
    await listing.reading;
    const { entries, exhausted, problem } = listing;
    return { entries: [...entries.values()], exhausted, problem };
  };
}
