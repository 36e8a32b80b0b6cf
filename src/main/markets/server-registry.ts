import type { McpCatalogEntry, McpMarketSource } from '#shared/catalogues';
import { record, trimmed } from '#shared/values';
import type { ReadPublic } from './read-public.ts';
import { createRecall } from './recall.ts';
import { mapRegistryServer } from './server-records.ts';
import type { MarketAnswer } from './sources.ts';

const PAGE_SIZE = 100;
/** How many pages are read at once: for a query the best come first. */
const PAGES = { search: 1, browse: 2, browseMore: 10 };
const MAX_ENTRIES = 2000;

/** The part of a registry's answer to one query that was read so far. */
interface Listing {
  entries: Map<string, McpCatalogEntry>;
  cursor?: string;
  isEnd: boolean;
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
  const listings = createRecall<Listing>();

  async function readPage(
    { id, url }: McpMarketSource,
    words: string,
    listing: Listing,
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
      if (listing.entries.size < MAX_ENTRIES) {
        listing.entries.set(entry.id, { ...entry, sourceId: id });
      }
    }
    const cursor = trimmed(record(page.metadata)?.nextCursor);
    listing.isEnd = !cursor || cursor === listing.cursor || listing.entries.size === MAX_ENTRIES;
    listing.cursor = cursor;
  }

  /** Fails only where nothing was read at all: what is there can be shown. */
  async function readOn(
    source: McpMarketSource,
    words: string,
    listing: Listing,
    pages: number,
    signal: AbortSignal,
  ): Promise<void> {
    listing.problem = undefined;
    for (let page = 0; page < pages && !listing.isEnd; page += 1) {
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
    const key = [source.id, source.url, words].join('|');
    const open = async () => {
      const listing: Listing = { entries: new Map(), isEnd: false };
      await readOn(source, words, listing, words ? PAGES.search : PAGES.browse, signal);
      return listing;
    };
    const listing = await (listings.get(key) ?? listings.keep(key, open()));
    if (more && !listing.isEnd) {
      const pages = words ? PAGES.search : PAGES.browseMore;
      listing.reading ??= readOn(source, words, listing, pages, signal).finally(() => {
        listing.reading = undefined;
        void listings.keep(key, Promise.resolve(listing));
      });
    }
    await listing.reading;
    const { entries, isEnd, problem } = listing;
    return { entries: [...entries.values()], isEnd, problem };
  };
}
