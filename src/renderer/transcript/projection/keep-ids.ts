import { itemKey, type TranscriptEntry, type TurnPart } from './entries.ts';

/*
 * Turns and groups of steps are known by what they begin with. When earlier messages arrive, they may
 * begin with something else: those that were on screen keep their ids, and with them all that the
 * user has opened or closed.
 */

const messageIds = (part: TurnPart): string[] =>
  part.kind === 'message' ? [part.message.id] : part.items.map(({ message }) => message.id);

function keptId(id: string, known: ReadonlySet<string>, candidates: () => string[]): string {
  return known.has(id) ? id : (candidates().find((other) => known.has(other)) ?? id);
}

/** The next rows under the ids of the previous ones. */
export function keepIds(previous: TranscriptEntry[], next: TranscriptEntry[]): TranscriptEntry[] {
  const turns = new Set<string>();
  const groups = new Set<string>();
  for (const entry of previous) {
    if (entry.kind !== 'assistant-turn') continue;
    turns.add(entry.id);
    for (const part of entry.parts) if (part.kind === 'activity') groups.add(part.id);
  }
  const isKnown = (part: TurnPart) => part.kind === 'message' || groups.has(part.id);
  const keepGroup = (part: TurnPart): TurnPart =>
    part.kind === 'message'
      ? part
      : { ...part, id: keptId(part.id, groups, () => part.items.map(itemKey)) };
  return next.map((entry) => {
    if (entry.kind !== 'assistant-turn') return entry;
    if (turns.has(entry.id) && entry.parts.every(isKnown)) return entry;
    const id = keptId(entry.id, turns, () => entry.parts.flatMap(messageIds));
    return { ...entry, id, parts: entry.parts.map(keepGroup) };
  });
}
