import { listOf, record } from '#shared/values';

/** One step of the web search that a provider made for a reply. */
export interface HostedSearchRound {
  id?: string;
  status?: 'searching' | 'completed' | 'failed';
  /** "openPage" or "findInPage"; a search when absent. */
  kind?: string;
  query?: string;
  url?: string;
  sources?: { url: string; title?: string }[];
}

/** The steps of a message's `hostedSearch`, also of a record that knows only one. */
export function hostedSearchRounds(search: unknown): HostedSearchRound[] {
  const fields = record(search);
  if (!fields) return [];
  if (Array.isArray(fields.rounds)) return fields.rounds.filter((round) => record(round));
  const [queries, sources] = [listOf(fields.queries), listOf(fields.sources)];
  if (queries.length === 0 && sources.length === 0) return [];
  const [query] = queries;
  return [
    {
      id: 'legacy',
      status: fields.status === 'failed' ? 'failed' : 'completed',
      ...(typeof query === 'string' && query !== '' && { query }),
      sources: sources.filter(
        (source): source is { url: string } => typeof record(source)?.url === 'string',
      ),
    },
  ];
}
