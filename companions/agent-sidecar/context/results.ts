import { cutText, fairPart } from '#shared/values';
import { textTokens } from './conversation.ts';

/** Longest result that the model reads whole; the transcript keeps all of it. */
const MAX_RESULT_CHARS = 100_000;

function withoutMiddle(text: string, length: number, why = ''): string {
  const half = Math.floor(length / 2);
  const left = text.length - 2 * half;
  return `${cutText(text, half)}\n\n[${left} characters left out${why}]\n\n${cutText(text, half, 'end')}`;
}

/** A tool's text as the model reads it: a very long one loses its middle. */
export function contextText(text: string): string {
  return text.length <= MAX_RESULT_CHARS
    ? text || '(no output)'
    : withoutMiddle(text, MAX_RESULT_CHARS);
}

/** How much of a model's room the results of one reply may take together. */
const SHARE_OF_ROOM = 0.7;
const TOO_MUCH = ', since your calls brought too much at once. Read that part in smaller pieces';

/**
 * Shortens the results of one reply until the model can read them all: a summary in their place would
 * have it call for the same again. `room` counts tokens. The same results are always cut the same way.
 */
export function fitResults(results: { text: string }[], room: number): void {
  const part = fairPart(
    results.map(({ text }) => textTokens(text)),
    room * SHARE_OF_ROOM,
  );
  for (const result of results) {
    const { text } = result;
    const size = textTokens(text);
    if (size > part) {
      result.text = withoutMiddle(text, Math.floor((text.length * part) / size), TOO_MUCH);
    }
  }
}
