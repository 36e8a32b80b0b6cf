import { cutText } from '#shared/values';

/** Longest result that the model reads whole; the transcript keeps all of it. */
const MAX_RESULT_CHARS = 100_000;

/** A tool's text as the model reads it: a very long one loses its middle. */
export function contextText(text: string): string {
  if (text.length <= MAX_RESULT_CHARS) return text || '(no output)';
  const half = MAX_RESULT_CHARS / 2;
  const left = text.length - MAX_RESULT_CHARS;
  return `${cutText(text, half)}\n\n[${left} characters left out]\n\n${cutText(text, half, 'end')}`;
}
