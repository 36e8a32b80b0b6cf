import { useEffect, useState, useSyncExternalStore } from 'react';
import { api } from '#renderer/foundation';
import { SessionSearchStore } from '#renderer/transcript';
import type { SessionSearchHit } from '#shared/host';
import type { PaletteCommand } from '#shared/ipc';

const SESSIONS_PAUSE_MS = 150;
const COMMANDS_PAUSE_MS = 80;

/**
 * The sessions that contain the words. The request waits for a pause in typing, and only the latest
 * answer counts.
 */
export function useSessionSearch(query: string) {
  const [search] = useState(() => new SessionSearchStore<SessionSearchHit>(api.searchSessions));
  const state = useSyncExternalStore(search.subscribe, search.getSnapshot);
  useEffect(() => {
    search.reset(query);
    const timer = setTimeout(() => search.load(), SESSIONS_PAUSE_MS);
    return () => {
      clearTimeout(timer);
      search.cancel();
    };
  }, [search, query]);
  const isCurrent = state.query === query;
  return {
    hits: isCurrent ? state.hits : NONE,
    nextOffset: isCurrent ? state.nextOffset : null,
    error: isCurrent ? state.error : undefined,
    loading: query !== '' && (!isCurrent || state.loading),
    loadMore: search.loadMore,
    retry: search.retry,
  };
}

const NONE: never[] = [];

/** The commands that hold the words; none while it is not known, or when it can't be. */
export function useCommandSearch(query: string): readonly PaletteCommand[] {
  const [answer, setAnswer] = useState<{ query: string; commands: readonly PaletteCommand[] }>();
  useEffect(() => {
    let isWanted = true;
    const timer = setTimeout(async () => {
      const { commands } = await api.searchCommands(query).catch(() => ({ commands: NONE }));
      if (isWanted) setAnswer({ query, commands });
    }, COMMANDS_PAUSE_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [query]);
  return answer?.query === query ? answer.commands : NONE;
}
