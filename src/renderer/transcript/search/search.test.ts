/*
 * Checks the text matcher and the paged session search without a page or a server. The matcher is
 * run over a table of texts, queries and expected offsets. The store gets stub fetchers, so each
 * test decides when an answer comes and whether it fails.
 */
import { expect, it, vi } from 'vitest';
import { findTextHits } from './find-text-hits.ts';
import { SessionSearchStore } from './session-search-store.ts';

it.each([
  [
    'One and one',
    'ONE',
    [
      [0, 3],
      [8, 11],
    ],
  ],
  ['aaa', 'aa', [[0, 2]]],
  ['Straße', 'ss', []],
  // This letter is two units long in lower case.
  ['İx', 'i', [[0, 1]]],
  ['a 😀İ b', ' b', [[6, 7]]],
  ['anything', '  ', []],
])('finds in "%s" where it says "%s"', (text, query, hits) => {
  expect(findTextHits(text, query)).toEqual(hits);
});

const page = (ids: string[], nextOffset: number | null) => ({
  hits: ids.map((id) => ({ session: { id } })),
  nextOffset,
});

it('adds pages, and reads the one again that has failed', async () => {
  const fetchPage = vi
    .fn()
    .mockResolvedValueOnce(page(['a', 'b'], 30))
    .mockRejectedValueOnce(new Error('gone'))
    .mockResolvedValueOnce(page(['b', 'c'], null));
  const search = new SessionSearchStore(fetchPage);
  search.reset('word');
  await search.load();
  search.loadMore();
  // `loadMore` returns no promise, so the test has to wait for the state.
  await vi.waitFor(() => expect(search.getSnapshot().error).toBe('gone'));
  search.retry();
  await vi.waitFor(() => expect(search.getSnapshot().loading).toBe(false));
  // A failed page leaves `nextOffset` at 30, so `retry` reads from there and not from 0. The
  // second "b" is then dropped by its id.
  expect(fetchPage).toHaveBeenLastCalledWith('word', 30);
  expect(search.getSnapshot()).toEqual({
    query: 'word',
    loading: false,
    ...page(['a', 'b', 'c'], null),
  });
});

it('shows nothing of a search that was replaced meanwhile', async () => {
  let answerFirst = (_: ReturnType<typeof page>) => {};
  const first = new Promise<ReturnType<typeof page>>((resolve) => {
    answerFirst = resolve;
  });
  const search = new SessionSearchStore((query) =>
    query === 'old' ? first : Promise.resolve(page(['new'], null)),
  );
  search.reset('old');
  const old = search.load();
  search.reset('new');
  await search.load();
  // The old answer comes last, when the second `reset` has already raised the generation.
  answerFirst(page(['old'], null));
  await old;
  expect(search.getSnapshot().hits).toEqual(page(['new'], null).hits);
});
