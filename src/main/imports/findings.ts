import { readRegularFile } from '#node/files';
import { messageOf } from '#shared/errors';
import type { ImportProblem, ImportSelection } from '#shared/ipc';

/** The contents of one place of another tool, and the problems in reading it. */
export interface Findings<Item extends ImportSelection> {
  items: Item[];
  problems: ImportProblem[];
}

export function joinFindings<Item extends ImportSelection>(
  all: readonly Findings<Item>[],
): Findings<Item> {
  return {
    items: all.flatMap(({ items }) => items),
    problems: all.flatMap(({ problems }) => problems),
  };
}

/** A missing file is no problem. */
export function problemOf(path: string, error: unknown): ImportProblem[] {
  const { code } = error as NodeJS.ErrnoException;
  return code === 'ENOENT' || code === 'ENOTDIR' ? [] : [{ path, error: messageOf(error) }];
}

/** A text without the mark that some editors put before it. Fails for one that is too long. */
export async function readWhole(path: string, maxBytes: number): Promise<string> {
  const { bytes, isWhole } = await readRegularFile(path, maxBytes);
  if (!isWhole) throw new Error(`It is longer than ${maxBytes / 1024} KiB`);
  return bytes.toString('utf8').replace(/^\uFEFF/, '');
}
