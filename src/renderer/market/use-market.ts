import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { messageOf } from '#shared/errors';
import { type MarketChoice, type MarketEntry, matchingEntries, wordsOf } from './entries.ts';

export interface MarketAnswer<Entry> {
  entries: readonly Entry[];
  /** The sources have more, which `search` brings with `more`. */
  hasMore?: boolean;
  /** Which sources had nothing to say, and why. */
  warning?: { title: string; text?: string } | undefined;
  /** Some sources take long: brings what all of them have, in place of this answer. */
  rest?: (() => Promise<MarketAnswer<Entry>>) | undefined;
}

export interface MarketOptions<Entry> {
  choice: MarketChoice;
  onChoose(choice: MarketChoice): void;
  /** Keep the same list. */
  builtIn?: readonly Entry[];
  /** In which texts of an entry the user's words are looked for. Keep the same function. */
  textsOf(entry: Entry): readonly (string | undefined)[];
  /**
   * Keep the same function: another one searches anew. With `more`, it answers all that it has found
   * so far and the next part.
   */
  search(query: string, more: boolean): Promise<MarketAnswer<Entry>>;
  /** How long the keyboard rests before a search begins. */
  delayMs?: number;
  /** Nothing is searched while nobody sees the market. */
  isIdle?: boolean;
}

export type Market<Entry extends MarketEntry> = ReturnType<typeof useMarket<Entry>>;

const NOTHING: readonly never[] = [];

/** What a market holds for the user's words. Answers that come too late change nothing. */
export function useMarket<Entry extends MarketEntry>(options: MarketOptions<Entry>) {
  const { choice, onChoose, builtIn = NOTHING, textsOf, search } = options;
  const { delayMs = 350, isIdle = false } = options;
  const { query, category } = choice;
  const [answer, setAnswer] = useState<MarketAnswer<Entry> & { query: string }>();
  const [underWay, setUnderWay] = useState<'search' | 'more'>();
  const [problem, setProblem] = useState<string>();
  const latest = useRef(0);
  // Who searches again after a while wants what stands in the field by then.
  const wanted = useRef(query);

  const ask = useCallback(
    async (words: string, more = false) => {
      latest.current += 1;
      const request = latest.current;
      setUnderWay(more ? 'more' : 'search');
      let next: MarketAnswer<Entry>['rest'] = () => search(words, more);
      while (next) {
        const result: { found?: MarketAnswer<Entry>; failure?: string } = await next().then(
          (found) => ({ found }),
          (error) => ({ failure: messageOf(error) }),
        );
        if (latest.current !== request) return;
        // After a failure, what was found before is still there to be used.
        if (result.found) setAnswer({ ...result.found, query: words });
        setProblem(result.failure);
        next = result.found?.rest;
      }
      setUnderWay(undefined);
    },
    [search],
  );
  useEffect(() => {
    wanted.current = query;
    if (isIdle) return;
    const timer = setTimeout(() => void ask(query), wordsOf(query) ? delayMs : 0);
    return () => {
      clearTimeout(timer);
      latest.current += 1;
    };
  }, [ask, query, delayMs, isIdle]);

  const matching = useMemo(() => {
    const held = { builtIn, found: answer?.entries ?? [], foundFor: answer?.query ?? '' };
    return matchingEntries(held, query, textsOf);
  }, [builtIn, answer, query, textsOf]);
  const foundIds = useMemo(() => new Set(answer?.entries.map(({ id }) => id)), [answer]);
  return {
    choice,
    /** The ids of what the sources have, also where a built-in entry stands for it. */
    foundIds,
    choose: (change: Partial<MarketChoice>) => onChoose({ ...choice, ...change }),
    /** The entries with the words that are looked for, in all categories. */
    matching,
    entries: category
      ? matching.filter(({ categories }) => categories?.includes(category))
      : matching,
    warning: answer?.warning,
    problem,
    /** Nothing was answered yet for these words. */
    isSearching: underWay === 'search' || (!problem && answer?.query !== query),
    isLoadingMore: underWay === 'more',
    hasMore: answer?.hasMore ?? false,
    loadMore: () => ask(query, true),
    searchAgain: () => ask(wanted.current),
  };
}
