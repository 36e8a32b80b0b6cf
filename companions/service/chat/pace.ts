import { setTimeout as wait } from 'node:timers/promises';
import type { Part } from '../script/index.ts';

const FIRST_WORD_MS = 450;
const WORDS_PER_SECOND = 45;
const SEARCH_MS = 1_200;

/**
 * Sends an answer in small pieces, as fast as a model writes. `speed` is a factor; 0 leaves the
 * pauses out, except where an answer was ordered to be slow.
 */
export async function* paced(
  parts: Part[],
  speed: number,
  signal: AbortSignal,
): AsyncGenerator<Part> {
  if (speed > 0) await wait(FIRST_WORD_MS / speed, undefined, { signal });
  for (const part of parts) {
    if (part.type === 'search' && speed > 0) {
      yield { ...part, wait: () => wait(SEARCH_MS / speed, undefined, { signal }) };
      continue;
    }
    if (part.type !== 'text' && part.type !== 'reasoning') {
      yield part;
      continue;
    }
    const rate = part.wordsPerSecond ?? WORDS_PER_SECOND * speed;
    if (rate === 0) {
      yield part;
      continue;
    }
    for (const text of part.text.match(/\s*\S+\s*$|\s*\S+|\s+/g) ?? []) {
      yield { ...part, text };
      await wait(1000 / rate, undefined, { signal });
    }
  }
}
