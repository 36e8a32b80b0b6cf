import './hosted-search-row.css';
import { memo } from 'react';
import { useTranslator } from '#renderer/foundation';
import { FetchIcon, StatusMark } from '#renderer/kit';
import type { HostedSearchRound } from '#shared/chat';
import type { TextKey } from '#shared/texts';
import { useRevealRequest } from '../search/search-target.ts';
import { disclosureKey, useDisclosure } from './disclosure.tsx';
import { StepRow } from './step-row.tsx';

const HOSTED_SEARCH_SOURCE_LIMIT = 5;

/** "example.com"; empty when the address is none. */
export function hostLabel(url: string | undefined): string {
  return URL.parse(url ?? '')?.hostname.replace(/^www\./, '') ?? '';
}

function labelOf({ status, kind }: HostedSearchRound, isSearching: boolean): TextKey {
  if (status === 'failed') return 'chat.webSearchFailed';
  if (isSearching) return 'chat.webSearching';
  if (kind === 'openPage') return 'chat.webOpenPage';
  return kind === 'findInPage' ? 'chat.webFindInPage' : 'chat.webSearch';
}

/** The page that the step was about, and then the others that it has found. */
function linksOf({ url, sources = [] }: HostedSearchRound) {
  return [...(url ? [{ url }] : []), ...sources.filter((source) => source.url !== url)];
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
  const { id = '', status, query, url, sources = [] } = round;
  const isSearching = streaming && status === 'searching';
  const hasFailed = status === 'failed';
  const disclosure = useDisclosure(
    autoOpen && !hasFailed,
    useRevealRequest(messageId),
    disclosureKey('hostedSearch', messageId, id),
  );
  const links = linksOf(round);
  const more = links.length - HOSTED_SEARCH_SOURCE_LIMIT;
  const found = sources.length > 0 && t('chat.webSearchSources', { count: sources.length });
  const name = t(labelOf(round, isSearching));
  return (
    <StepRow
      className="hosted-search"
      data-lit={isSearching || undefined}
      icon={hasFailed ? <StatusMark status="failed" label={name} /> : <FetchIcon size={15} />}
      name={name}
      isRunning={isSearching}
      summary={
        <span className="hosted-search-summary truncate">{query || hostLabel(url) || found}</span>
      }
      disclosure={disclosure}
      canOpen={Boolean(query) || links.length > 0}
      collapseLabel={t('chat.collapseDetails')}
    >
      {query && <p className="hosted-search-query">{query}</p>}
      <ul className="hosted-search-sources">
        {links.slice(0, HOSTED_SEARCH_SOURCE_LIMIT).map((source) => (
          <HostedSearchSource key={source.url} {...source} />
        ))}
      </ul>
      {more > 0 && <p className="tool-more">{t('chat.webSearchMore', { count: more })}</p>}
    </StepRow>
  );
});

function HostedSearchSource({ url, title }: { url: string; title?: string }) {
  const host = hostLabel(url);
  return (
    <li>
      <a href={url} title={url} target="_blank" rel="noopener noreferrer">
        {title || host || url}
      </a>
      {title && host && <span className="hosted-search-host">{host}</span>}
    </li>
  );
}
