/*
 * Checks how the hits of host-core and of the agent runtime are merged, sorted and cut into pages
 * of 30. The fake host hands out 20 at a time, so a full page needs several of its answers, and
 * the offsets it was asked for show how far it was read.
 */
import { expect, it } from 'vitest';
import type { SessionSearchHit } from '#shared/host';
import { createFakeHost } from '#test/fake-host';
import { searchSessionsAcrossSources } from './search.ts';

const hit = (id: string, minute: number): SessionSearchHit => ({
  session: { id, title: id, updatedAt: `2026-01-01T00:${String(minute).padStart(2, '0')}` },
  matches: [],
});

/** Host-core with so many hits, newest first, the newest in minute 59. */
function createStores(count: number, native: SessionSearchHit[] | Error = []) {
  // With 45 hits `h0` is at minute 59 and `h44` at 15. A count above 60 would give negative
  // minutes and spoil the order.
  const stored = Array.from({ length: count }, (_, index) => hit(`h${index}`, 59 - index));
  const host = createFakeHost({
    'search.sessions': ({ offset = 0 }) => ({
      hits: stored.slice(offset, offset + 20),
      nextOffset: offset + 20 < count ? offset + 20 : null,
    }),
  });
  const sidecar = {
    call: async () => {
      if (native instanceof Error) throw native;
      return { hits: native };
    },
  };
  return {
    host,
    search: async (offset?: number) => {
      const page = await searchSessionsAcrossSources(host, sidecar as never, {
        query: 'x',
        offset,
      });
      return { ids: page.hits.map(({ session }) => session.id), next: page.nextOffset };
    },
  };
}

it('pages through both histories without a gap or a double', async () => {
  // This `h3` claims minute 61 and would lead the list if it won over host-core's. 45 and 4 hits
  // less the double make 48.
  const native = [hit('n-new', 60), hit('n-mid', 40), hit('h3', 61), hit('n-old', 0)];
  const { search, host } = createStores(45, native);
  const [first, second] = [await search(), await search(30)];
  expect([first.next, second.next]).toEqual([30, null]);
  const ids = [...first.ids, ...second.ids];
  expect(ids).toHaveLength(48);
  expect(new Set(ids).size).toBe(48);
  // The same minute: by id. "h3" stands where host-core has it.
  expect(ids.slice(0, 5)).toEqual(['n-new', 'h0', 'h1', 'h2', 'h3']);
  // `h19` and `n-mid` share minute 40, so their ids decide.
  expect(ids.slice(19, 22)).toEqual(['h18', 'h19', 'n-mid']);
  expect(ids.at(-1)).toBe('n-old');
  // The first page needs two of host-core's, the second all three, from the beginning.
  expect(host.calls.map(([, params]) => (params as { offset: number }).offset)).toEqual([
    0, 20, 0, 20, 40,
  ]);
});

it.each([undefined, -5, 2.5])('the offset %s is the beginning', async (offset) => {
  expect((await createStores(3).search(offset)).ids).toEqual(['h0', 'h1', 'h2']);
});

it('goes on while host-core has more, and without the other history', async () => {
  const { search } = createStores(41, new Error('exited'));
  // Two answers bring 40 of the 41 hits, enough for this page. The next page reads the third as
  // well and so finds the end.
  expect((await search()).next).toBe(30);
  expect(await search(30)).toMatchObject({ next: null });
});
