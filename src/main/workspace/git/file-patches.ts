import type { DiffHunk } from '#shared/host';
import type { FileDiff } from '#shared/ipc';

/** The longest patch of one file whose lines are shown. */
export const MAX_PATCH_LENGTH = 200 * 1024;

export interface GitStatusEntry {
  /** From the top of the repository, with "/" between the names. */
  path: string;
  untracked: boolean;
}

/** Reads what `git status --porcelain=v1 -z` prints. */
export function parseStatusZ(output: string): GitStatusEntry[] {
  const entries: GitStatusEntry[] = [];
  const pieces = output.split('\0');
  for (let at = 0; at < pieces.length; at++) {
    const piece = pieces[at] ?? '';
    if (piece.length < 4) continue;
    const letters = piece.slice(0, 2);
    // Behind a file that was renamed or copied stands what it was called.
    if (/[RC]/.test(letters)) at += 1;
    if (letters !== '!!') entries.push({ path: piece.slice(3), untracked: letters === '??' });
  }
  return entries;
}

/** The lines of a text; the line feed at its end begins no other. */
export const linesOf = (text: string) => text.replace(/\n$/, '').split('\n');

const ESCAPES: Record<string, string> = {
  a: '\x07',
  b: '\b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
};

/** A name as it is. Git quotes those with signs that could be taken for something else. */
function unquoteGitPath(path: string): string {
  const [, quoted] = /^"(.*)"$/s.exec(path) ?? [];
  if (quoted === undefined) return path;
  return quoted.replace(/\\([0-7]{3}|.)/gs, (_, sign: string) =>
    sign.length === 3 ? String.fromCharCode(Number.parseInt(sign, 8)) : (ESCAPES[sign] ?? sign),
  );
}

/** The name in "--- a/name". A tab ends it when there are blanks in it. */
function sideOf(line: string): string | undefined {
  const name = line.slice(4).replace(/\t$/, '');
  return name === '/dev/null' ? undefined : unquoteGitPath(name).replace(/^[ab]\//, '');
}

/** The name in "a/name b/name". Where a file was renamed, other lines tell its names. */
const nameInTitle = (title: string) =>
  unquoteGitPath(title.slice((title.length + 1) / 2)).replace(/^b\//, '');

const TITLE = 'diff --git ';
const LINE_TYPES: Record<string, DiffHunk['lines'][number]['type']> = {
  '+': 'add',
  '-': 'del',
  ' ': 'context',
};

/** Reads one file of a diff. */
function parseFilePatch(lines: readonly string[]): FileDiff {
  let before: string | undefined;
  let path: string | undefined;
  let status: FileDiff['status'] = 'modified';
  let binary = false;
  const hunks: DiffHunk[] = [];
  for (const line of lines.slice(1)) {
    const hunk = hunks.at(-1);
    if (line.startsWith('@@')) {
      hunks.push({ header: line, lines: [] });
    } else if (hunk) {
      const type = line ? LINE_TYPES[line.charAt(0)] : 'context';
      if (type) hunk.lines.push({ type, text: line.slice(1) });
    } else if (line.startsWith('--- ')) before = sideOf(line);
    else if (line.startsWith('+++ ')) path = sideOf(line);
    else if (line.startsWith('new file mode')) status = 'added';
    else if (line.startsWith('deleted file mode')) status = 'deleted';
    else if (line.startsWith('rename from ')) {
      before = unquoteGitPath(line.slice('rename from '.length));
      status = 'renamed';
    } else if (line.startsWith('rename to ')) {
      path = unquoteGitPath(line.slice('rename to '.length));
    } else if (/^(?:Binary files |GIT binary patch)/.test(line)) binary = true;
  }
  const count = (type: string) =>
    hunks.reduce((sum, hunk) => sum + hunk.lines.filter((line) => line.type === type).length, 0);
  const length = lines.reduce((sum, line) => sum + line.length + 1, -1);
  const tooLarge = length > MAX_PATCH_LENGTH;
  return {
    path: path ?? before ?? nameInTitle(lines[0]?.slice(TITLE.length) ?? ''),
    ...(status === 'renamed' && before && { oldPath: before }),
    status,
    additions: count('add'),
    deletions: count('del'),
    ...(binary && { binary }),
    ...(tooLarge && { tooLarge }),
    hunks: binary || tooLarge ? [] : hunks,
  };
}

/** Reads what `git diff` prints. */
export function parseDiff(output: string): FileDiff[] {
  const files: string[][] = [];
  for (const line of linesOf(output)) {
    if (line.startsWith(TITLE)) files.push([line]);
    else files.at(-1)?.push(line);
  }
  return files.map(parseFilePatch);
}

const STATUSES: Record<string, FileDiff['status']> = { A: 'added', D: 'deleted', R: 'renamed' };

/** Reads what `git diff --raw --numstat -z` prints: first what became of each file, then how much. */
export function parseDiffSummary(output: string): FileDiff[] {
  const files = new Map<string, FileDiff>();
  const pieces = output.split('\0').values();
  const next = () => pieces.next().value ?? '';
  for (const piece of pieces) {
    if (piece.startsWith(':')) {
      const status = STATUSES[piece.split(' ')[4]?.charAt(0) ?? ''] ?? 'modified';
      const renamed = status === 'renamed' && { oldPath: next() };
      const path = next();
      files.set(path, { path, ...renamed, status, additions: 0, deletions: 0, hunks: [] });
      continue;
    }
    const [added = '', deleted = '', ...name] = piece.split('\t');
    // Of a file that was renamed, both names follow by themselves.
    const path = name.join('\t') || (next() && next());
    const file = files.get(path);
    if (!file) continue;
    file.additions = Number(added) || 0;
    file.deletions = Number(deleted) || 0;
    if (added === '-') file.binary = true;
    else if (file.additions + file.deletions > 0) file.lacksLines = true;
  }
  return [...files.values()];
}
