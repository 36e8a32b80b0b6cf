import type { Logger } from '#main/log';
import { ErrorCodes, messageOf, stableCode } from '#shared/errors';

/** What one source may take for an answer. */
const LIMIT_MS = 8_000;
/** For so long, a source that gave none in time holds up no other search. */
const REST_MS = 30_000;

export interface MarketSource {
  name: string;
  url: string;
}

export interface MarketAnswer<Entry> {
  entries: Entry[];
  /** There is nothing more. */
  isEnd: boolean;
  /** Why it is not all that was asked for. */
  problem?: unknown;
}

export interface Asked<Source, Entry> extends Partial<MarketAnswer<Entry>> {
  source: Source;
}

/** Asks all sources at once. Never fails: what is wrong with one costs the others nothing. */
export type AskSources = <Source extends MarketSource, Entry>(
  sources: readonly Source[],
  read: (source: Source, signal: AbortSignal) => Promise<MarketAnswer<Entry>>,
) => Promise<Asked<Source, Entry>[]>;

export function createAskSources(logger: Pick<Logger, 'app'>): AskSources {
  const resting = new Map<string, { until: number; problem: unknown }>();

  function note({ name, url }: MarketSource, problem: unknown): void {
    const code = stableCode(problem);
    if (code === ErrorCodes.TIMEOUT) resting.set(url, { until: Date.now() + REST_MS, problem });
    logger.app('diagnostics', 'warn', 'market source failed', {
      ...(code && { code }),
      data: { source: name, message: messageOf(problem) },
    });
  }

  return (sources, read) =>
    Promise.all(
      sources.map(async (source) => {
        const rest = resting.get(source.url);
        if (rest && Date.now() < rest.until) return { source, problem: rest.problem };
        resting.delete(source.url);
        try {
          const answer = await read(source, AbortSignal.timeout(LIMIT_MS));
          if (answer.problem) note(source, answer.problem);
          return { source, ...answer };
        } catch (problem) {
          note(source, problem);
          return { source, problem };
        }
      }),
    );
}

/** Whether one of the texts that describe an entry has the words that somebody looks for. */
export const mentions = (
  { name, description, author }: { name?: string; description?: string; author?: string },
  words: string,
) => [name, description, author].some((text) => text?.toLocaleLowerCase().includes(words));

/** The entries of all answers, each id once: an earlier source counts before a later one. */
export function mergeEntries<Entry extends { id: string }>(
  answers: readonly Asked<unknown, Entry>[],
): Entry[] {
  const merged = new Map<string, Entry>();
  for (const entry of answers.flatMap(({ entries = [] }) => entries)) {
    if (!merged.has(entry.id)) merged.set(entry.id, entry);
  }
  return [...merged.values()];
}
