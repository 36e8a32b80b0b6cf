import type { TranscriptMessage } from './records.ts';

/**
 * The transcript with the calls of each reply in the order in which the reply made them. They are
 * stored as they ended, which is another order when they ran side by side.
 */
export function inCallOrder(messages: readonly TranscriptMessage[]): TranscriptMessage[] {
  const ordered = [...messages];
  /** By agent: where the calls since its last words stand. */
  const calls = new Map<string | undefined, number[]>();
  const settle = (agent: string | undefined) => {
    const places = calls.get(agent) ?? [];
    calls.delete(agent);
    const rows = places
      .flatMap((place) => messages[place] ?? [])
      .sort((left, right) => (left.callPlace ?? 0) - (right.callPlace ?? 0));
    for (const [index, row] of rows.entries()) ordered[places[index] ?? 0] = row;
  };
  for (const [place, { role, parentToolCallId }] of messages.entries()) {
    if (role !== 'tool') {
      settle(parentToolCallId);
      continue;
    }
    const places = calls.get(parentToolCallId);
    if (places) places.push(place);
    else calls.set(parentToolCallId, [place]);
  }
  for (const agent of [...calls.keys()]) settle(agent);
  return ordered;
}
