/*
 * Searches several sources for MCP servers at once. The words are brought to one form, each source
 * is read as a registry or as a catalogue file, and the answers are merged into one result that
 * also names the failed and the pending sources. The registry reader and the catalogue cache
 * belong to the aggregator, so they outlast a single search.
 */
import type { Logger } from '#main/log';
import type { Network } from '#main/network';
import {
  type McpCatalogEntry,
  type McpMarketSource,
  sanitizeMarketSources,
  validateMcpCatalogFile,
} from '#shared/catalogues';
import { messageOf, stableCode } from '#shared/errors';
import type { McpMarketSearchResult, RequestArgs } from '#shared/ipc';
import { cutText } from '#shared/values';
import { createAnswerCache } from './answer-cache.ts';
import type { ReadPublic } from './read-public.ts';
import { createServerRegistries, type ServerQuery } from './server-registry.ts';
import {
  createAskSources,
  type MarketAnswer,
  mentionsWords,
  mergeEntries,
  pendingIn,
  sourceKey,
} from './sources.ts';

const MAX_QUERY_LENGTH = 200;

type ServerAnswer = MarketAnswer<McpCatalogEntry>;

export interface ServerMarketOptions {
  readPublic: ReadPublic;
  network: Pick<Network, 'allowInsecureUserEndpointsEnabled'>;
  logger: Pick<Logger, 'app'>;
}

/** Looks for MCP servers in registries and catalogues. A search never fails. */
export function createMcpMarketAggregator({ readPublic, network, logger }: ServerMarketOptions) {
  const askSources = createAskSources(({ name }, problem) => {
    const code = stableCode(problem);
    logger.app('diagnostics', 'warn', 'market source failed', {
      ...(code && { code }),
      data: { source: name, message: messageOf(problem) },
    });
  });
  const readRegistry = createServerRegistries(readPublic);
  const catalogCache = createAnswerCache<ServerAnswer>();

  async function loadCatalog(
    { id, url }: McpMarketSource,
    signal: AbortSignal,
  ): Promise<ServerAnswer> {
    const document = JSON.parse(await readPublic(url, { signal, chosenBy: 'user' }));
    const { catalog, warnings } = validateMcpCatalogFile(document);
    // No servers and no warnings is a valid, empty catalogue. No servers with warnings is a
    // failure, so that the source is not shown as merely empty.
    if (catalog.servers.length === 0 && warnings.length > 0) {
      throw new Error('catalog contains no valid entries');
    }
    // What a catalogue says of itself under "verified" is dropped. A file is read whole, so there
    // is never more to ask for.
    return {
      entries: catalog.servers.map(({ verified: _, ...entry }) => ({ ...entry, sourceId: id })),
      exhausted: true,
    };
  }

  async function readCatalog(
    source: McpMarketSource,
    { words }: ServerQuery,
    signal: AbortSignal,
  ): Promise<ServerAnswer> {
    // The key holds no words, and the catalogue is kept unfiltered: a search for "git" and a later
    // one for "sql" can use the same download. The load runs under the signal of the search that
    // began it.
    const key = sourceKey(source);
    const all = await (catalogCache.get(key) ??
      catalogCache.keep(key, loadCatalog(source, signal)));
    return { ...all, entries: all.entries.filter((entry) => mentionsWords(entry, words)) };
  }

  return async ({
    query = '',
    sources,
    more,
    quick = false,
  }: RequestArgs<'mcpMarketSearch'>[0]): Promise<McpMarketSearchResult> => {
    // The words are part of the key of a registry listing, so " Git " and "git" must become the
    // same text here.
    const asked = {
      words: cutText(query.trim().toLowerCase(), MAX_QUERY_LENGTH),
      more: more === true,
    };
    const allowInsecureHttp = network.allowInsecureUserEndpointsEnabled();
    const answers = await askSources({
      sources: sanitizeMarketSources(sources, { allowInsecureHttp }),
      read: (source, signal) =>
        (source.kind === 'registry' ? readRegistry : readCatalog)(source, asked, signal),
      // A listing that was shown already must not be gone while the rest is read.
      isQuick: quick && !asked.more,
    });
    // Only an explicit false from a source says that more can be read. An answer that leaves
    // "exhausted" undefined does not hold the total back.
    return {
      entries: mergeEntries(answers),
      failedSources: answers.flatMap(({ source, problem }) => (problem ? source.name : [])),
      pendingSources: pendingIn(answers),
      exhausted: answers.every(({ exhausted }) => exhausted !== false),
    };
  };
}
