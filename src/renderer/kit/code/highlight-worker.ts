import {
  type HighlightResult,
  loadHighlightLanguage,
  tokenizeIncrementally,
} from './highlighter.ts';
import type { TokenizeAnswer, TokenizeRequest } from './tokenize-beside.ts';

/** Longer lines are no code that anybody reads: a bundle, data. */
const MAX_LINE_LENGTH = 2000;
/** How often the worker tells that it gets on. */
const SLICE_MS = 50;

/** Code that streams in comes again and again: only what is new in it is looked at. */
let last: HighlightResult | undefined;

/** Highlights code with long lines beside the page, which can end it when one takes too long. */
addEventListener('message', async ({ data }: MessageEvent<TokenizeRequest>) => {
  const { start, ...text } = data;
  const answer = (part: TokenizeAnswer) => postMessage(part);
  await loadHighlightLanguage(text.lang);
  answer({ tokens: [], isComplete: false });
  let done = start;
  do {
    const deadline = performance.now() + SLICE_MS;
    last = tokenizeIncrementally(last, text, { deadline, longestLine: MAX_LINE_LENGTH });
    answer({ tokens: last?.tokens.slice(done) ?? [], isComplete: last?.isComplete ?? true });
    done = Math.max(done, last?.tokens.length ?? 0);
  } while (last && !last.isComplete);
});
