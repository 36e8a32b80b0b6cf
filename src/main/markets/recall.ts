const FRESH_MS = 5 * 60_000;
const MAX_ANSWERS = 64;

/** Keeps answers for some minutes. One that has failed is forgotten. */
export interface Recall<Answer> {
  /** Also one that is still on its way. */
  get(key: string): Promise<Answer> | undefined;
  /** From here on the answer is fresh. */
  keep(key: string, answer: Promise<Answer>): Promise<Answer>;
}

export function createRecall<Answer>(): Recall<Answer> {
  const answers = new Map<string, { answer: Promise<Answer>; keptAt: number }>();
  return {
    get(key) {
      const known = answers.get(key);
      return known && Date.now() - known.keptAt < FRESH_MS ? known.answer : undefined;
    },
    keep(key, answer) {
      const entry = { answer, keptAt: Date.now() };
      answers.delete(key);
      answers.set(key, entry);
      const [oldest] = answers.keys();
      if (answers.size > MAX_ANSWERS && oldest !== undefined) answers.delete(oldest);
      answer.catch(() => {
        if (answers.get(key) === entry) answers.delete(key);
      });
      return answer;
    },
  };
}
