import type { Logger } from '#main/log';
import type { Network } from '#main/network';
import {
  isSafeMarketSourceUrl,
  type SkillCatalogEntry,
  type SkillDocument,
  validateSkillCatalogFile,
} from '#shared/catalogues';
import { parseFrontMatter } from '#shared/documents';
import { messageOf } from '#shared/errors';
import type {
  MarketFailureKind,
  RequestArgs,
  SkillMarketFailure,
  SkillMarketSearchResult,
} from '#shared/ipc';
import {
  isProxyFakeIpAddress,
  isPublicHttpsUrl,
  type NetworkRefusal,
  PublicNetworkPolicyError,
  publicNetworkRefusalDetail,
} from '#shared/network';
import type { ReadPublic } from './read-public.ts';
import { createRecall } from './recall.ts';
import { isRepository, listRepository, readBeside } from './skill-repository.ts';
import { createAskSources, mentionsWords, mergeEntries, pendingIn } from './sources.ts';

/** Time limit for reading a skill with the documents beside it. */
const DOCUMENT_LIMIT_MS = 20_000;

/** When two sources of one name fail, the failure that comes last here is told. */
const BY_WEIGHT: readonly MarketFailureKind[] = ['network', 'unresolved', 'fake-ip', 'policy'];

export interface SkillMarketOptions {
  readPublic: ReadPublic;
  network: Pick<Network, 'allowInsecureUserEndpointsEnabled'>;
  logger: Pick<Logger, 'app'>;
}

export interface SkillMarket {
  /** Never fails. */
  search(request: RequestArgs<'skillMarketSearch'>[0]): Promise<SkillMarketSearchResult>;
  read(entry: RequestArgs<'skillMarketFetch'>[0]['entry']): Promise<SkillDocument>;
}

function kindOf(refusal: NetworkRefusal | undefined): MarketFailureKind {
  if (!refusal) return 'network';
  if (refusal.reason === 'resolve-failed') return 'unresolved';
  return refusal.addressKind && isProxyFakeIpAddress(refusal.addressKind) ? 'fake-ip' : 'policy';
}

function failureOf(url: string, error: unknown): SkillMarketFailure {
  const refusal = publicNetworkRefusalDetail(error);
  const host = URL.canParse(url) ? new URL(url).hostname : '';
  return { ...(host && { host }), ...refusal, kind: kindOf(refusal) };
}

/** Looks for skills in catalogues and repositories, and reads their documents. */
export function createSkillMarket({
  readPublic,
  network,
  logger,
}: SkillMarketOptions): SkillMarket {
  const askSources = createAskSources(logger);
  const lists = createRecall<SkillCatalogEntry[]>();
  const documents = createRecall<SkillDocument>();

  async function load(url: string, signal: AbortSignal): Promise<SkillCatalogEntry[]> {
    const reading = { signal, chosenBy: 'user' } as const;
    if (isRepository(url)) return listRepository(url, readPublic, reading);
    const document = JSON.parse(await readPublic(url, reading));
    const { catalog, warnings } = validateSkillCatalogFile(document);
    if (catalog.skills.length === 0 && warnings.length > 0) {
      throw new Error('catalog contains no valid entries');
    }
    return catalog.skills;
  }

  async function readDocument(url: string): Promise<SkillDocument> {
    const signal = AbortSignal.timeout(DOCUMENT_LIMIT_MS);
    const [text, beside] = await Promise.all([
      readPublic(url, { signal }),
      readBeside(url, readPublic, { signal }).catch(() => undefined),
    ]);
    const { fields, body } = parseFrontMatter(text);
    const name = fields.get('name');
    const description = fields.get('description');
    return {
      ...(name && { name }),
      ...(description && { description }),
      body,
      ...(beside?.length && { resources: beside }),
      ...(!beside && { isPartial: true }),
    };
  }

  return {
    async search({ query = '', sources = [], quick = false }) {
      const words = query.trim().toLocaleLowerCase();
      const allowInsecureHttp = network.allowInsecureUserEndpointsEnabled();
      const answers = await askSources({
        sources,
        isQuick: quick,
        async read({ id, url }, signal) {
          if (!isSafeMarketSourceUrl(url, { allowInsecureHttp })) {
            throw new PublicNetworkPolicyError('no address for a source', { reason: 'url-syntax' });
          }
          const all = await (lists.get(url) ?? lists.keep(url, load(url, signal)));
          const entries = all.filter((entry) => mentionsWords(entry, words));
          return { entries: entries.map((entry) => ({ ...entry, sourceId: id })), exhausted: true };
        },
      });

      const failures = new Map<string, SkillMarketFailure>();
      const failed = answers.filter(({ problem }) => problem);
      for (const { source, problem } of failed) {
        const failure = failureOf(source.url, problem);
        const known = failures.get(source.name);
        const isWorse = !known || BY_WEIGHT.indexOf(failure.kind) > BY_WEIGHT.indexOf(known.kind);
        if (isWorse) failures.set(source.name, failure);
      }
      return {
        entries: mergeEntries(answers),
        failedSources: failed.map(({ source }) => source.name),
        pendingSources: pendingIn(answers),
        failureKinds: Object.fromEntries([...failures].map(([name, { kind }]) => [name, kind])),
        failureDetails: Object.fromEntries(failures),
      };
    },

    async read({ url, name }) {
      try {
        if (!isPublicHttpsUrl(url)) {
          const message = 'document url must be a public https address';
          throw new PublicNetworkPolicyError(message, { reason: 'url-syntax' });
        }
        const known = await documents.get(url);
        if (known) return known;
        const document = await readDocument(url);
        // An incomplete document is not kept: the rest may be there the next time.
        if (!document.isPartial) void documents.keep(url, Promise.resolve(document));
        return document;
      } catch (error) {
        logger.app('diagnostics', 'warn', 'skill market document fetch failed', {
          data: { skill: name, message: messageOf(error), ...failureOf(url, error) },
        });
        throw error;
      }
    },
  };
}
