import { type DiffHunk, type EditBlock, parseEditBlocks } from '#shared/host';

/** A block as the lines that it changes, between those that it only names to find the place. */
function hunkOf({ search, replace }: EditBlock, index: number): DiffHunk {
  const shorter = Math.min(search.length, replace.length);
  let head = 0;
  while (head < shorter && search[head] === replace[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && search.at(-1 - tail) === replace.at(-1 - tail)) tail += 1;
  const lines = (type: 'add' | 'del' | 'context', texts: string[]) =>
    texts.map((text) => ({ type, text }));
  return {
    header: String(index),
    lines: [
      ...lines('context', search.slice(0, head)),
      ...lines('del', search.slice(head, search.length - tail)),
      ...lines('add', replace.slice(head, replace.length - tail)),
      ...lines('context', search.slice(search.length - tail)),
    ],
  };
}

/** The changes that an edit is about to make; nothing where its description cannot be read. */
export function editHunks(ops: unknown): DiffHunk[] | undefined {
  if (typeof ops !== 'string') return undefined;
  try {
    return parseEditBlocks(ops).map(hunkOf);
  } catch {
    return undefined;
  }
}
