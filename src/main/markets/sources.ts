import { inTime } from '#main/core';
import { mentions } from '#shared/search';

/** Time limit for the answer of one source, where the market has no other. */
const TIMEOUT_MS = 8_000;
/** For so long, a quick search waits for the slow ones. */
const PATIENCE_MS = 1_500;

export interface MarketSource {
  name: string;
  url: string;
}

/** A source whose address was changed is another one. */
export const sourceKey = ({ id, url }: { id: string; url: string }): string => `${id}|${url}`;

export interface MarketAnswer<Entry> {
  entries: Entry[];
  /** There is nothing more. */
  exhausted: boolean;
  /** Why it is not all that was asked for. */
  problem?: unknown;
}

export interface Asked<Source, Entry> extends Partial<MarketAnswer<Entry>> {
  source: Source;
  /** The source is still being read. Another call gets its result. */
  isPending?: true;
}

export interface Asking<Source, Entry> {
  sources: readonly Source[];
  read(source: Source, signal: AbortSignal): Promise<MarketAnswer<Entry>>;
  timeoutMs?: number;
  /** Answer with what the quick ones have, instead of waiting until each has answered or failed. */
  isQuick?: boolean;
}

/** Asks all sources at once. Never fails: what is wrong with one costs the others nothing. */
export type AskSources = <Source extends MarketSource, Entry>(
  asking: Asking<Source, Entry>,
) => Promise<Asked<Source, Entry>[]>;

export function createAskSources(
  noteFailure: (source: MarketSource, problem: unknown) => void,
): AskSources {
  async function askOne<Source extends MarketSource, Entry>(
    source: Source,
    { read, timeoutMs = TIMEOUT_MS }: Asking<Source, Entry>,
  ): Promise<Asked<Source, Entry>> {
    try {
      const answer = await read(source, AbortSignal.timeout(timeoutMs));
      if (answer.problem) noteFailure(source, answer.problem);
      return { source, ...answer };
    } catch (problem) {
      noteFailure(source, problem);
      return { source, problem };
    }
  }

  return async <Source extends MarketSource, Entry>(asking: Asking<Source, Entry>) => {
    const { sources, isQuick = false } = asking;
    const answers = sources.map((source): Asked<Source, Entry> => ({ source, isPending: true }));
    const all = Promise.all(
      sources.map(async (source, index) => {
        answers[index] = await askOne(source, asking);
      }),
    );
    await (isQuick ? inTime(all, PATIENCE_MS) : all);
    return [...answers];
  };
}

/** Whether one of the texts that describe an entry has the words that somebody looks for. */
export const mentionsWords = (
  { name, description, author }: { name?: string; description?: string; author?: string },
  words: string,
) => mentions([name, description, author], words);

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

/** The names of the sources that are still being read. */
export const pendingIn = (answers: readonly Asked<MarketSource, unknown>[]) =>
  answers.flatMap(({ source, isPending }) => (isPending ? source.name : []));
