/*
 * Draws one round of a hosted web search as a row that can be opened to its query and its sources.
 * The round's loosely typed sources are first reduced to a list of distinct addresses, and the
 * count, the summary and the line for the rest are all derived from that list. Status and
 * streaming together decide the label and whether the row looks alive. The row keeps no state
 * itself: whether it is open lies with `useDisclosure`.
 */
import './hosted-search-row.css';
import { memo } from 'react';
import { isWebAddress, openLink } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { FetchIcon, StatusMark } from '#renderer/kit';
import type { HostedSearchRound } from '#shared/chat';
import type { TextKey } from '#shared/texts';
import { filledText, listOf, record } from '#shared/values';
import { useRevealRequest } from '../search/search-target.ts';
import { disclosureKey, useDisclosure } from './disclosure.tsx';
import { StepRow } from './step-row.tsx';

/**
 * Cuts only the drawn list; the count in the summary still covers all sources.
 */
const HOSTED_SEARCH_SOURCE_LIMIT = 5;

/** "example.com"; empty when the address is none. */
function hostLabel(url: string | undefined): string {
  return URL.parse(url ?? '')?.hostname.replace(/^www\./, '') ?? '';
}

/**
 * The order matters: a failure wins over everything, and a running search over its kind. A kind
 * that isn't named here reads as a plain search.
 */
function labelOf({ status, kind }: HostedSearchRound, isSearching: boolean): TextKey {
  if (status === 'failed') return 'chat.webSearchFailed';
  if (isSearching) return 'chat.webSearching';
  if (kind === 'openPage') return 'chat.webOpenPage';
  return kind === 'findInPage' ? 'chat.webFindInPage' : 'chat.webSearch';
}

interface Source {
  url: string;
  title?: string | undefined;
}

/** The page that the step was about, and then the others that it has found. */
function sourcesOf({ url, sources }: HostedSearchRound): Source[] {
  // An entry without a usable address is dropped, since the address is both the link and the key
  // of its list item.
  const found = listOf(sources).flatMap((value) => {
    const source = record(value);
    const address = filledText(source?.url);
    return address ? [{ url: address, title: filledText(source?.title) }] : [];
  });
  const all: Source[] = filledText(url) ? [{ url: String(url) }, ...found] : found;
  // Keeps the first of each address, so that keys stay unique: a, b, a becomes a, b. Addresses are
  // compared letter by letter, so two spellings of one page both stay.
  return all.filter((source, index) => all.findIndex((one) => one.url === source.url) === index);
}

export interface HostedSearchRowProps {
  messageId: string;
  round: HostedSearchRound;
  streaming: boolean;
  /** Open until the user takes a hand. */
  autoOpen?: boolean | undefined;
}

/** One step of the web search that a provider makes for a reply. */
export const HostedSearchRow = memo(function HostedSearchRow(props: HostedSearchRowProps) {
  const { messageId, round, streaming, autoOpen = false } = props;
  const { t } = useTranslator();
  const { id = '', status, url } = round;
  const query = filledText(round.query);
  // The status alone isn't enough: a round can still say "searching" when its reply has stopped
  // streaming, and would then look busy for good.
  const isSearching = streaming && status === 'searching';
  const hasFailed = status === 'failed';
  // A failed round isn't opened by itself, even where `autoOpen` is set.
  const disclosure = useDisclosure(
    autoOpen && !hasFailed,
    useRevealRequest(messageId),
    disclosureKey('hostedSearch', messageId, id),
  );
  const sources = sourcesOf(round);
  const count = sources.length;
  // With 7 sources, 5 are drawn and this is 2; at zero or below the line is left out.
  const more = count - HOSTED_SEARCH_SOURCE_LIMIT;
  const name = t(labelOf(round, isSearching));
  return (
    <StepRow
      className="hosted-search"
      data-lit={isSearching || undefined}
      icon={hasFailed ? <StatusMark status="failed" label={name} /> : <FetchIcon size={15} />}
      name={name}
      isRunning={isSearching}
      summary={
        <bdi className="truncate">
          {query || hostLabel(url) || (count > 0 && t('chat.webSearchSources', { count }))}
        </bdi>
      }
      disclosure={disclosure}
      canOpen={query !== undefined || count > 0}
      collapseLabel={t('chat.collapseDetails')}
    >
      {query && <p className="hosted-search-query">{query}</p>}
      <ul className="hosted-search-sources">
        {sources.slice(0, HOSTED_SEARCH_SOURCE_LIMIT).map((source) => (
          <HostedSearchSource key={source.url} {...source} />
        ))}
      </ul>
      {more > 0 && <p className="tool-more">{t('chat.webSearchMore', { count: more })}</p>}
    </StepRow>
  );
});

function HostedSearchSource({ url, title }: Source) {
  const host = hostLabel(url);
  // Falls back from title to host to the raw address. The host is set beside the name only when
  // there is a title, as it would otherwise stand there twice.
  const name = <bdi className="truncate">{title || host || url}</bdi>;
  return (
    <li>
      {isWebAddress(url) ? (
        <a
          href={url}
          title={url}
          target="_blank"
          rel="noopener noreferrer"
          onClick={(event) => {
            // Without this the anchor would follow its own `href` as well, and the page would be
            // opened twice.
            event.preventDefault();
            openLink(url);
          }}
        >
          {name}
        </a>
      ) : (
        name
      )}
      {title && host && <span className="hosted-search-host">{host}</span>}
    </li>
  );
}
