const CACHE_TTL_MS = 5 * 60_000;
const MAX_CACHE_ENTRIES = 128;

/** Keeps answers for some minutes. One that has failed is forgotten. */
export interface AnswerCache<Answer> {
  /** Also one that is still on its way. */
  get(key: string): Promise<Answer> | undefined;
  /** From here on the answer is fresh. */
  keep(key: string, answer: Promise<Answer>): Promise<Answer>;
}

export function createAnswerCache<Answer>(): AnswerCache<Answer> {
  const answers = new Map<string, { answer: Promise<Answer>; keptAt: number }>();
  return {
    get(key) {
      const known = answers.get(key);
      return known && Date.now() - known.keptAt < CACHE_TTL_MS ? known.answer : undefined;
    },
    keep(key, answer) {
      const entry = { answer, keptAt: Date.now() };
      answers.delete(key);
      answers.set(key, entry);
      const [oldest] = answers.keys();
      if (answers.size > MAX_CACHE_ENTRIES && oldest !== undefined) answers.delete(oldest);
      answer.catch(() => {
        if (answers.get(key) === entry) answers.delete(key);
      });
      return answer;
    },
  };
}
