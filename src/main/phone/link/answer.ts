/** Longest text that a phone shows in one piece, in characters as people count them. */
export const MAX_REPLY_LENGTH = 6000;

export const shortened = (text: string, length = MAX_REPLY_LENGTH) =>
  [...text].slice(0, length).join('');

/**
 * The agent's answer, for a phone: all messages where there is room, else the last, which is the
 * one that answers. `lead` stands before it, and `cutNote` behind a text that was cut.
 */
export function composeAnswer(
  texts: readonly string[],
  { lead = '', cutNote }: { lead?: string; cutNote: string },
): string {
  const before = lead && `${lead}\n\n`;
  const whole = before + texts.join('\n\n');
  if ([...whole].length <= MAX_REPLY_LENGTH) return whole;
  const after = `\n\n${cutNote}`;
  const room = MAX_REPLY_LENGTH - [...before, ...after].length;
  return before + shortened(texts.at(-1) ?? '', room) + after;
}
