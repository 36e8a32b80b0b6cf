/*
 * Searches sessions for the typed words and lists the hits in the sidebar. `useSearch` holds one
 * state that is either hits, loading or failed, and `SearchResults` draws one view for each. A
 * click opens the session and, if a message matched, goes on to that message.
 */
import './search-results.css';
import { useEffect, useState } from 'react';
import { showError } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Skeleton } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { SessionSearchHit } from '#shared/host';

const PAUSE_MS = 150;

type Search = { hits: SessionSearchHit[] } | 'loading' | 'failed';

/** Asks once the user pauses; only the latest answer counts. */
function useSearch(query: string): [search: Search, retry: () => void] {
  const [search, setSearch] = useState<Search>('loading');
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks again
  useEffect(() => {
    // Belongs to one run of the effect. Clearing the timer stops only a request that hasn't been
    // sent; this flag drops the answer of one that has.
    let isWanted = true;
    const show = (next: Search) => isWanted && setSearch(next);
    // The state isn't set back here, so earlier hits stay on screen until the new answer replaces
    // them.
    const timer = setTimeout(() => {
      api.searchSessions(query).then(
        ({ hits }) => show({ hits }),
        () => show('failed'),
      );
    }, PAUSE_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [query, attempt]);
  // A new number makes the effect run again for an unchanged query, with the same pause.
  return [search, () => setAttempt(attempt + 1)];
}

async function openHit({ session, matches }: SessionSearchHit, query: string): Promise<void> {
  const store = useAppStore.getState();
  // The session is selected before the transcript is asked to move to one of its messages.
  await store.selectSession(session.id);
  // Only the first match is used. A hit without matches, found by its title for instance, just
  // opens the session.
  const [match] = matches;
  if (match) {
    await store.navigateTranscript({ sessionId: session.id, messageId: match.messageId, query });
  }
}

/** What the words are found in: titles and projects, and what was said. */
export function SearchResults({ query }: { query: string }) {
  const { t } = useTranslator();
  const [search, retry] = useSearch(query);
  if (search === 'loading') return <Skeleton lines={4} className="sidebar-search-pending" />;
  if (search === 'failed') {
    return (
      <div className="sidebar-note" role="alert">
        {t('search.failed')}
        <Button size="sm" onClick={retry}>
          {t('search.retry')}
        </Button>
      </div>
    );
  }
  if (search.hits.length === 0) {
    return (
      <p className="sidebar-note" role="status">
        {t('search.empty')}
      </p>
    );
  }
  return (
    <ul className="sidebar-search-results">
      {search.hits.map((hit) => (
        <li key={hit.session.id}>
          <button type="button" onClick={() => openHit(hit, query).catch(showError)}>
            <span className="truncate">{hit.session.title || t('chat.untitledTask')}</span>
            <span className="search-snippet">
              {hit.matches[0]?.snippet ?? hit.projectName ?? t('search.metadataMatch')}
            </span>
          </button>
        </li>
      ))}
    </ul>
  );
}
