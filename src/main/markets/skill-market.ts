/*
 * Searches catalogues and repositories for skills, and fetches the document of a single skill. A
 * search reads each source as a whole list, filters it by the words and tells for each failed
 * source what kind of failure it was. A fetch reads the document with its neighbours in the
 * folder. Lists and documents have separate caches, both by address, and both ways report failures
 * to the log through the same function.
 */
import type { Logger } from '#main/log';
import type { Network } from '#main/network';
import {
  isSafeMarketSourceUrl,
  type SkillCatalogEntry,
  type SkillDocument,
  validateSkillCatalogFile,
} from '#shared/catalogues';
import { parseFrontMatter } from '#shared/documents';
import { messageOf, stableCode } from '#shared/errors';
import type {
  MarketFailureKind,
  RequestArgs,
  SkillMarketFailureDetail,
  SkillMarketSearchResult,
} from '#shared/ipc';
import {
  isProxyFakeIpAddress,
  isPublicHttpsUrl,
  type NetworkRefusal,
  PublicNetworkPolicyError,
  publicNetworkRefusalDetail,
} from '#shared/network';
import { createAnswerCache } from './answer-cache.ts';
import type { ReadPublic } from './read-public.ts';
import { isRepository, listRepository, readBeside } from './skill-repository.ts';
import { createAskSources, mentionsWords, mergeEntries, pendingIn } from './sources.ts';

/**
 * Time limit for a source, and for a skill with the documents beside it: a slow line fails at times.
 */
const TIMEOUT_MS = 24_000;

/** When two sources of one name fail, the failure that comes last here is told. */
const FAILURE_RANK: readonly MarketFailureKind[] = ['network', 'unresolved', 'fake-ip', 'policy'];

/** By event and message. */
const SOURCE_FAILED = [
  'skillMarket.sourceFailed',
  'skill market source produced no entries',
] as const;
const DOCUMENT_FAILED = [
  'skillMarket.documentFailed',
  'skill market document fetch failed',
] as const;

export interface SkillMarketOptions {
  readPublic: ReadPublic;
  network: Pick<Network, 'allowInsecureUserEndpointsEnabled'>;
  logger: Pick<Logger, 'app'>;
}

export interface SkillMarket {
  /** Never fails. */
  search(request: RequestArgs<'skillMarketSearch'>[0]): Promise<SkillMarketSearchResult>;
  /**
   * Unlike a search it rejects when the document can't be read, after the failure was logged.
   */
  fetchEntryDocument(entry: RequestArgs<'skillMarketFetch'>[0]['entry']): Promise<SkillDocument>;
}

/**
 * An error that holds no refusal, such as a catalogue that is no JSON, counts as "network". A
 * refusal without an address kind is "policy".
 */
function classifySkillMarketFailure(refusal: NetworkRefusal | undefined): MarketFailureKind {
  if (!refusal) return 'network';
  if (refusal.reason === 'resolve-failed') return 'unresolved';
  return refusal.addressKind && isProxyFakeIpAddress(refusal.addressKind) ? 'fake-ip' : 'policy';
}

function skillMarketFailureDetail(url: string, error: unknown): SkillMarketFailureDetail {
  const refusal = publicNetworkRefusalDetail(error);
  // The URL constructor throws on a malformed address, and this runs while another failure is
  // being told, so it is tested first. Without a host the field is left out.
  const host = URL.canParse(url) ? new URL(url).hostname : '';
  // The kind comes last, so that no field of the refusal can replace it.
  return { ...(host && { host }), ...refusal, kind: classifySkillMarketFailure(refusal) };
}

function splitSkillDocument(text: string): SkillDocument {
  const { fields, body } = parseFrontMatter(text);
  const name = fields.get('name');
  const description = fields.get('description');
  return { ...(name && { name }), ...(description && { description }), body };
}

/** Looks for skills in catalogues and repositories, and reads their documents. */
export function createSkillMarketAggregator({
  readPublic,
  network,
  logger,
}: SkillMarketOptions): SkillMarket {
  /** Says which source or document it was, as somebody who looks after the network has to know. */
  function noteFailure(
    { name, url }: { name: string; url: string },
    problem: unknown,
    [event, message]: readonly [string, string],
  ): void {
    const failure = skillMarketFailureDetail(url, problem);
    // A plain network failure is logged without a code; the other kinds carry one.
    const code = failure.kind === 'network' ? undefined : stableCode(problem);
    logger.app('diagnostics', 'warn', message, {
      ...(code && { code }),
      event,
      data: { source: name, ...failure, message: messageOf(problem) },
    });
  }
  const askSources = createAskSources((source, problem) =>
    noteFailure(source, problem, SOURCE_FAILED),
  );
  // Both are keyed by address alone. The words of a search and the id of a source must therefore
  // stay out of what is kept.
  const lists = createAnswerCache<SkillCatalogEntry[]>();
  const documents = createAnswerCache<SkillDocument>();

  async function load(url: string, signal: AbortSignal): Promise<SkillCatalogEntry[]> {
    // The address of a source counts as the user's own. A document's address comes with an entry,
    // so readDocument leaves the default, which demands a public one.
    const reading = { signal, chosenBy: 'user' } as const;
    // This comes before the parsing: the address of a repository leads to a web page, not to a
    // catalogue in JSON.
    if (isRepository(url)) return listRepository(url, readPublic, reading);
    const document = JSON.parse(await readPublic(url, reading));
    const { catalog, warnings } = validateSkillCatalogFile(document);
    // An empty catalogue without warnings is a valid answer; with warnings the source has failed.
    if (catalog.skills.length === 0 && warnings.length > 0) {
      throw new Error('catalog contains no valid entries');
    }
    return catalog.skills.map(({ verified: _, ...entry }) => entry);
  }

  async function readDocument(url: string): Promise<SkillDocument> {
    // One limit for the document, the listing and the neighbours together, not for each of them.
    const signal = AbortSignal.timeout(TIMEOUT_MS);
    // Both run side by side. If the document fails, everything fails; if only the neighbours fail,
    // "beside" is undefined and the document is still shown.
    const [text, beside] = await Promise.all([
      readPublic(url, { signal }),
      readBeside(url, readPublic, { signal }).catch(() => undefined),
    ]);
    // An empty list means that nothing lies beside the document, so it is complete and has no
    // resources. Only undefined makes it partial.
    return {
      ...splitSkillDocument(text),
      ...(beside?.length && { resources: beside }),
      ...(!beside && { isPartial: true }),
    };
  }

  return {
    async search({ query = '', sources = [], quick = false }) {
      const words = query.trim();
      // Asked anew for each search, not once when the market is made.
      const allowInsecureHttp = network.allowInsecureUserEndpointsEnabled();
      const answers = await askSources({
        sources,
        isQuick: quick,
        timeoutMs: TIMEOUT_MS,
        async read({ id, url }, signal) {
          // The refusal names no address kind, so the source is later told as "policy", not as a
          // failure of the network.
          if (!isSafeMarketSourceUrl(url, { allowInsecureHttp })) {
            throw new PublicNetworkPolicyError('no address for a source', { reason: 'url-syntax' });
          }
          // The whole list is kept before the filter, so other words can use it again. A load that
          // is shared runs under the signal of the search that began it.
          const all = await (lists.get(url) ?? lists.keep(url, load(url, signal)));
          const entries = all.filter((entry) => mentionsWords(entry, words));
          // The id is put on copies, after the cache: two sources with one address share the list
          // but not the id.
          return { entries: entries.map((entry) => ({ ...entry, sourceId: id })), exhausted: true };
        },
      });

      // Keyed by name, as the result is. If two sources named "Team" fail with "network" and
      // "policy", "policy" stays in either order; with equal ranks the first one stays.
      const failures = new Map<string, SkillMarketFailureDetail>();
      const failed = answers.filter(({ problem }) => problem);
      for (const { source, problem } of failed) {
        const failure = skillMarketFailureDetail(source.url, problem);
        const known = failures.get(source.name);
        const isWorse =
          !known || FAILURE_RANK.indexOf(failure.kind) > FAILURE_RANK.indexOf(known.kind);
        if (isWorse) failures.set(source.name, failure);
      }
      // A name that two failed sources share stands twice in "failedSources", but once in the
      // kinds and details.
      return {
        entries: mergeEntries(answers),
        failedSources: failed.map(({ source }) => source.name),
        pendingSources: pendingIn(answers),
        failureKinds: Object.fromEntries([...failures].map(([name, { kind }]) => [name, kind])),
        failureDetails: Object.fromEntries(failures),
      };
    },

    async fetchEntryDocument({ url, name }) {
      try {
        if (!isPublicHttpsUrl(url)) {
          const message = 'document url must be a public https address';
          throw new PublicNetworkPolicyError(message, { reason: 'url-syntax' });
        }
        const known = await documents.get(url);
        // Only finished documents are kept, so two requests for the same address at the same time
        // both read it.
        if (known) return known;
        const document = await readDocument(url);
        // An incomplete document is not kept: the rest may be there the next time.
        if (!document.isPartial) void documents.keep(url, Promise.resolve(document));
        return document;
      } catch (error) {
        // The refusal thrown above lands here too, so an address that is not public is logged like
        // a failed read.
        noteFailure({ name, url }, error, DOCUMENT_FAILED);
        throw error;
      }
    },
  };
}
