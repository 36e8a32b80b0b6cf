import { fileReferenceName } from '#shared/composer';
import { withoutEnd } from '#shared/values';

/*
 * Texts mention files and addresses. What is taken for one is decided here, by rules that need no
 * look at the disk; whether the file exists shows when somebody opens it.
 */

/** A file by its path within the project, or by an absolute one; or an address of the web. */
export type ReferenceTarget = { kind: 'file'; path: string } | { kind: 'url'; url: string };

export type ReferenceSegment =
  | { kind: 'text'; text: string }
  | { kind: 'target'; text: string; label: string; target: ReferenceTarget };

const REFERENCE_FILE_EXTENSIONS = new Set(
  (
    'ts tsx js jsx mjs cjs json css scss less html htm md mdx txt rs py go rb sh zsh bash yml ' +
    'yaml toml sql swift kt java c h cpp hpp cs php vue svelte xml ini cfg conf env lock svg png ' +
    'jpg jpeg gif webp ico pdf csv tsv log'
  ).split(' '),
);
const BARE_FILE_NAMES = new Set(['Makefile', 'Dockerfile', 'LICENSE', 'README', 'CHANGELOG']);
const MAX_REFERENCE_LENGTH = 512;

const LETTER = String.raw`[\p{L}\p{N}_@+.\-]`;
/** Letters of scripts that are written without blanks, or that join endings to a name. */
const WIDE = String.raw`(?:(?=\p{L})[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])`;
/** A letter, unless the name has ended before it: in "a.ts文件", the last two are text again. */
const INNER = `(?!${WIDE}(?<=\\.[A-Za-z][A-Za-z0-9]{0,7}${WIDE}))${LETTER}`;
/** The first letter of a name. Text can't go over into a name there: "请看src" is no folder. */
const FIRST = `${INNER}(?<!${WIDE}(?=[A-Za-z]))`;
/**
 * The beginning of a word or of another script. Names are looked for only there, so that a long one
 * is not read anew at each letter.
 */
const START = `(?<!(?!${WIDE})${LETTER}|[~/\\\\])(?<!${WIDE}(?![A-Za-z~/]|\\.\\.?/))`;
const SLASH = String.raw`[/\\]`;
const ROOT = `(?:~/|/|[A-Za-z]:${SLASH})?`;
const LINE = String.raw`(?::\d+(?::\d+)?)?`;
const REFERENCE_PATTERN = new RegExp(
  [
    String.raw`@"[^"\r\n]+"`,
    `@(?:(?!${WIDE}(?<=\\.[A-Za-z][A-Za-z0-9]{0,7}${WIDE}))\\S)+`,
    String.raw`https?://(?=[^\s<>"'()[\]{}])`,
    `${START}(?:~/)?/?\\.\\.?${SLASH}(?:(?:${INNER})+${SLASH})*(?:${INNER})+${LINE}`,
    `${START}${ROOT}(?:${FIRST})+${SLASH}(?:(?:${INNER})+${SLASH})*(?:${INNER})+${LINE}`,
    `${START}(?=[^.])(?:${FIRST})+\\.[A-Za-z0-9]{1,8}(?![A-Za-z0-9_]|${SLASH})`,
  ].join('|'),
  'gu',
);
const BARE_REFERENCE = new RegExp(
  `^${ROOT}(?:\\.\\.?${SLASH})?${LETTER}+(?:${SLASH}${LETTER}+)*${LINE}$`,
  'u',
);
const LINE_SUFFIX = /:\d+(?::\d+)?$/;
const WEB_ADDRESS = /^https?:\/\/\S+$/i;

/** Punctuation that ends a sentence or quotation belongs to the text around a reference. */
const CLOSING_MARKS = '.,!?;:，。！？；：”’»」』';
const NOT_IN_ADDRESS = /[\s<>"'[\]{}]/;

export const isWebAddress = (address: string): boolean => WEB_ADDRESS.test(address);

/** The address at the start of a text. A closing parenthesis is a part of it if it opens one. */
function addressAtStart(text: string): string {
  let depth = 0;
  let end = 0;
  for (; end < text.length && !NOT_IN_ADDRESS.test(text.charAt(end)); end += 1) {
    if (text[end] === '(') depth += 1;
    if (text[end] !== ')') continue;
    if (depth === 0) break;
    depth -= 1;
  }
  return withoutEnd(text.slice(0, end), CLOSING_MARKS);
}

const withSlashes = (path: string) => path.replaceAll('\\', '/');

function looksLikeFilePath(written: string): boolean {
  const path = withSlashes(written);
  const name = fileNameOf(path);
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 ? name.slice(dot + 1).toLowerCase() : '';
  if (BARE_FILE_NAMES.has(name)) return true;
  return path.includes('/')
    ? extension.length >= 1 && extension.length <= 8
    : REFERENCE_FILE_EXTENSIONS.has(extension);
}

function normalizeRelativePath(path: string): string | undefined {
  const segments: string[] = [];
  for (const segment of withSlashes(path).split('/')) {
    if (segment === '..') {
      if (segments.pop() === undefined) return undefined;
    } else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  return segments.join('/') || undefined;
}

/** The path within the project that a reference means; nothing when it leads out of it. */
export function resolveWorkspacePath(
  reference: string,
  workspaceRoot = '',
  baseDir = '',
): string | undefined {
  if (!reference || reference.startsWith('~')) return undefined;
  const path = withSlashes(reference);
  const drive = /^[a-z]:(?=\/)/i.exec(path)?.[0];
  if (drive || path.startsWith('/')) {
    const root = `${withoutEnd(withSlashes(workspaceRoot), '/')}/`;
    const start = path.slice(0, root.length);
    // Windows knows a folder by small and capital letters alike.
    const isInside = drive ? start.toLowerCase() === root.toLowerCase() : start === root;
    return isInside && root !== '/' ? normalizeRelativePath(path.slice(root.length)) : undefined;
  }
  const base = withoutEnd(withSlashes(baseDir), '/');
  return normalizeRelativePath(base && /^\.\.?(?:\/|$)/.test(path) ? `${base}/${path}` : path);
}

/** Reads a whole text as one reference; nothing when it is none. */
export function parseReference(
  candidate: string,
  workspaceRoot?: string,
  baseDir?: string,
): ReferenceTarget | undefined {
  const text = candidate.trim();
  if (isWebAddress(text)) return { kind: 'url', url: text };
  if (!text || text.length > MAX_REFERENCE_LENGTH) return undefined;

  const [, quoted, plain] = /^@(?:"([^"\r\n]+)"|(\/?[^\s"]+))$/.exec(text) ?? [];
  const mentioned = (quoted ?? plain)?.replace(LINE_SUFFIX, '');
  const bare = text.replace(/^@/, '');
  const path = mentioned ?? (BARE_REFERENCE.test(bare) ? bare.replace(LINE_SUFFIX, '') : '');
  if (!looksLikeFilePath(path)) return undefined;
  // A file outside the project counts only when it is mentioned with "@".
  const isElsewhere = mentioned !== undefined && path.startsWith('/');
  const resolved = isElsewhere ? path : resolveWorkspacePath(path, workspaceRoot, baseDir);
  return resolved ? { kind: 'file', path: resolved } : undefined;
}

function candidateAt(text: string, match: RegExpExecArray): string {
  const [found] = match;
  if (found.startsWith('http')) return addressAtStart(text.slice(match.index));
  return /^@[^"]/.test(found) ? withoutEnd(found, CLOSING_MARKS) : found;
}

/** A text in its order, cut where it mentions files and addresses. */
export function splitReferences(
  text: string,
  workspaceRoot?: string,
  baseDir?: string,
): ReferenceSegment[] {
  const segments: ReferenceSegment[] = [];
  let done = 0;
  REFERENCE_PATTERN.lastIndex = 0;
  for (let match = REFERENCE_PATTERN.exec(text); match; match = REFERENCE_PATTERN.exec(text)) {
    const candidate = candidateAt(text, match);
    REFERENCE_PATTERN.lastIndex = match.index + Math.max(1, candidate.length);
    const target = parseReference(candidate, workspaceRoot, baseDir);
    if (!target) continue;
    if (match.index > done) segments.push({ kind: 'text', text: text.slice(done, match.index) });
    const label = target.kind === 'file' ? fileReferenceName(target.path) : candidate;
    segments.push({ kind: 'target', text: candidate, label, target });
    done = match.index + candidate.length;
  }
  if (done < text.length || done === 0) segments.push({ kind: 'text', text: text.slice(done) });
  return segments;
}

const fileNameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/** The folder of a file, for what is mentioned in it; empty when it lies in none. */
export function parentFolderPath(path: string): string {
  const plain = withoutEnd(withSlashes(path), '/');
  return plain.slice(0, Math.max(0, plain.lastIndexOf('/')));
}
