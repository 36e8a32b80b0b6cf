/*
 * Sorts what can go wrong with the skill market into four kinds and puts them into words. A failed
 * read of one document comes as a thrown error and gets its kind from the classifier here, while a
 * search answers with its failures already sorted by source, which are gathered into one warning.
 * Both rest on the same table of text keys, and the order of that table decides which kind speaks
 * for several.
 */
import { translator } from '#renderer/foundation';
import type { MarketAnswer } from '#renderer/market';
import { ErrorCodes } from '#shared/errors';
import type { MarketFailureKind, SkillMarketSearchResult } from '#shared/ipc';
import { ADDRESS_KINDS, isProxyFakeIpAddress } from '#shared/network';
import type { TextKey } from '#shared/texts';
import { record } from '#shared/values';

/** What there is to say of each kind of failure; of several, the first one names them all. */
export const FAILURES: Record<
  MarketFailureKind,
  { sources: TextKey; document: TextKey; hint?: TextKey }
> = {
  policy: {
    sources: 'settings.sklm.remoteErrorPolicy',
    document: 'settings.sklm.previewPolicyError',
    hint: 'settings.sklm.proxyHint',
  },
  'fake-ip': {
    sources: 'settings.sklm.remoteErrorFakeIp',
    document: 'settings.sklm.previewFakeIpError',
    hint: 'settings.sklm.fakeIpHintPlain',
  },
  unresolved: {
    sources: 'settings.sklm.remoteErrorUnresolved',
    document: 'settings.sklm.previewResolveError',
    hint: 'settings.sklm.dnsHint',
  },
  network: { sources: 'settings.sklm.remoteError', document: 'settings.sklm.previewError' },
};
/**
 * Object.keys gives these keys in the order they are written, so moving a row of the table changes
 * which kind titles a warning.
 */
const KINDS = Object.keys(FAILURES) as MarketFailureKind[];

/** Why the document of a skill could not be read. */
export function classifyMarketFetchError(error: unknown): MarketFailureKind {
  // The empty objects let a thrown value without code or details pass through to 'network',
  // instead of failing while it is taken apart.
  const { code, details } = record(error) ?? {};
  const { reason, addressKind } = record(details) ?? {};
  const kind = ADDRESS_KINDS.find((known) => known === addressKind);
  // Asked before the code: a blocked request whose address is a proxy's fake one would otherwise
  // end as 'policy' and get the wrong hint.
  if (reason === 'non-public-address' && kind && isProxyFakeIpAddress(kind)) return 'fake-ip';
  if (code === ErrorCodes.NETWORK_POLICY_BLOCKED) return 'policy';
  return code === ErrorCodes.NETWORK_RESOLVE_FAILED ? 'unresolved' : 'network';
}

/** Names the sources of a search that had nothing to say, and what may help. */
export function sourcesWarning(answer: SkillMarketSearchResult): MarketAnswer<never>['warning'] {
  const { entries, failedSources, failureKinds, failureDetails } = answer;
  const { t } = translator;
  if (failedSources.length === 0) return undefined;
  // Takes each kind once, in table order: failures of network, policy and network give policy,
  // network, and policy makes the title.
  const kinds = KINDS.filter((kind) => Object.values(failureKinds).includes(kind));
  const names = failedSources
    .map((name) => {
      const host = failureDetails[name]?.host;
      return host ? t('settings.sklm.failureSourceHost', { name, host }) : name;
    })
    .join(', ');
  // The address shown is that of the first failed source of this kind. The network kind has no
  // hint, and the filter below drops it.
  const hintOf = (kind: MarketFailureKind) => {
    const { hint } = FAILURES[kind];
    const first = failedSources.find((name) => failureKinds[name] === kind);
    const { host, address } = (first !== undefined && failureDetails[first]) || {};
    if (kind === 'fake-ip' && host && address) {
      return t('settings.sklm.fakeIpHint', { host, address });
    }
    return hint && t(hint);
  };
  const isPartial = entries.length > 0;
  return {
    title: isPartial
      ? t('settings.sklm.remotePartial', { names })
      : t(FAILURES[kinds[0] ?? 'network'].sources),
    text: [!isPartial && names, ...kinds.map(hintOf)].filter(Boolean).join(' '),
  };
}
