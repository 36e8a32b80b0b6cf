import type { TranscriptMessage } from '#shared/chat';

/** A stretch of what the user has typed; one with a skill's id names that skill. */
export interface CommandPiece {
  text: string;
  start: number;
  skillId?: string;
}

/** Splits a command at the skills that it names. Nothing when these do not fit its text. */
export function commandPieces({
  command = '',
  skillMentions = [],
}: Pick<TranscriptMessage, 'command' | 'skillMentions'>): CommandPiece[] | undefined {
  const pieces: CommandPiece[] = [];
  let offset = 0;
  for (const { start, end, id: skillId } of skillMentions) {
    const text = command.slice(start, end);
    const fits =
      Number.isInteger(start) &&
      Number.isInteger(end) &&
      start >= offset &&
      end <= command.length &&
      text.startsWith('/');
    if (!fits) return undefined;
    if (start > offset) pieces.push({ text: command.slice(offset, start), start: offset });
    pieces.push({ text, start, skillId });
    offset = end;
  }
  if (offset < command.length) pieces.push({ text: command.slice(offset), start: offset });
  return pieces;
}
