/*
 * Merges two histories by gathering enough hits for the end of the wanted page, then sorting and
 * cutting. Nothing is kept between calls: the offset counts in the merged list, so host-core is
 * read from its beginning each time.
 */
import type { AgentSidecar } from '#main/children';
import type { HostClient, SessionSearchHit } from '#shared/host';
import type { SessionSearchPage } from '#shared/ipc';
import { newestFirst } from './order.ts';

const SEARCH_PAGE_SIZE = 30;

/**
 * One page of what host-core and the agent runtime's own history have. Host-core answers newest
 * first, so that its first hits are enough for the first pages.
 */
export async function searchSessionsAcrossSources(
  host: HostClient,
  sidecar: Pick<AgentSidecar, 'call'> | null,
  request: { query: string; offset?: number },
): Promise<SessionSearchPage> {
  const { query } = request;
  const offset = Number.isInteger(request.offset) ? Math.max(0, Number(request.offset)) : 0;
  const end = offset + SEARCH_PAGE_SIZE;
  // Asked before host-core, so that both work at once. The `catch` sits here so that an early
  // failure is handled while the loop still runs.
  const native = sidecar?.call('native.session.search', { query }).catch(() => undefined);

  const found: SessionSearchHit[] = [];
  let next: number | null = 0;
  while (next !== null && found.length < end) {
    const page: SessionSearchPage = await host.call('search.sessions', {
      ...request,
      offset: next,
    });
    found.push(...page.hits);
    next = page.nextOffset;
  }
  found.push(...((await native)?.hits ?? []));

  const hits = new Map<string, SessionSearchHit>();
  // Host-core's hits were pushed first, so of two with the same id its own stays.
  for (const hit of found) if (!hits.has(hit.session.id)) hits.set(hit.session.id, hit);
  const sorted = [...hits.values()].sort((left, right) => newestFirst(left.session, right.session));
  return {
    hits: sorted.slice(offset, end),
    nextOffset: sorted.length > end || next !== null ? end : null,
  };
}
