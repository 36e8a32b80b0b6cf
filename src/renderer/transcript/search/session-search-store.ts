import { messageOf } from '#shared/errors';

interface SessionHit {
  session: { id: string };
}

export interface SessionSearchPage<Hit> {
  hits: Hit[];
  /** The beginning of the next page; null behind the last one. */
  nextOffset: number | null;
}

export interface SessionSearchState<Hit> extends SessionSearchPage<Hit> {
  query: string;
  loading: boolean;
  /** Why the last page could not be read. */
  error?: string;
}

type FetchPage<Hit> = (query: string, offset: number) => Promise<SessionSearchPage<Hit>>;

/** The results of a search in all sessions, as they are read page by page. */
export class SessionSearchStore<Hit extends SessionHit> {
  readonly #fetchPage: FetchPage<Hit>;
  readonly #listeners = new Set<() => void>();
  #state: SessionSearchState<Hit> = { query: '', hits: [], nextOffset: null, loading: false };
  /** Answers to an earlier one are dropped. */
  #generation = 0;

  constructor(fetchPage: FetchPage<Hit>) {
    this.#fetchPage = fetchPage;
  }

  /** The current state: the same object until something changes. */
  readonly getSnapshot = (): SessionSearchState<Hit> => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** Gives up what is being read. */
  cancel(): void {
    this.#generation += 1;
    this.#publish({ ...this.#state, loading: false });
  }

  /** Begins anew. The first page is read by `load`. */
  reset(query: string): void {
    this.#generation += 1;
    this.#publish({ query, hits: [], nextOffset: null, loading: query !== '' });
  }

  async load(offset = 0): Promise<void> {
    const { query } = this.#state;
    if (!query) return;
    const generation = this.#generation;
    const { error: _, ...state } = this.#state;
    this.#publish({ ...state, loading: true });
    try {
      const { hits: found, nextOffset } = await this.#fetchPage(query, offset);
      if (generation !== this.#generation) return;
      const known = offset > 0 ? this.#state.hits : [];
      const ids = new Set(known.map(({ session }) => session.id));
      const hits = [...known, ...found.filter(({ session }) => !ids.has(session.id))];
      this.#publish({ query, loading: false, nextOffset, hits });
    } catch (error) {
      if (generation !== this.#generation) return;
      this.#publish({ ...this.#state, loading: false, error: messageOf(error) });
    }
  }

  readonly retry = (): void => {
    const { loading, hits, nextOffset } = this.#state;
    if (!loading) void this.load(hits.length > 0 ? (nextOffset ?? 0) : 0);
  };

  readonly loadMore = (): void => {
    const { loading, nextOffset } = this.#state;
    if (!loading && nextOffset !== null) void this.load(nextOffset);
  };

  #publish(state: SessionSearchState<Hit>): void {
    this.#state = state;
    for (const listener of [...this.#listeners]) listener();
  }
}
