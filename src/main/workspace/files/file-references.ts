import { stat } from 'node:fs/promises';
import { basename, join, relative, resolve, sep } from 'node:path';
import { pathIsWithin } from '#node/files';
import type { ChatFileRefMatch } from '#shared/ipc';
import { getWorkspaceFileIndex, walkRootFiles } from './file-index.ts';

const MAX_REF_LENGTH = 512;
const MAX_FUZZY_TAIL_SEGMENTS = 6;
const MAX_ROOT_WALK_ENTRIES = 4000;
const CASE_INSENSITIVE_FS = process.platform === 'win32' || process.platform === 'darwin';

type Root = Pick<ChatFileRefMatch, 'root' | 'projectRoot'> & { path: string };

export interface ReferenceRoots {
  project: readonly NonNullable<ChatFileRefMatch['projectRoot']>[];
  scratch?: string | undefined;
  /** The folder with those of all chats. */
  scratches: string;
  attachments: string;
}

/** The path in a text from a chat, without the signs around it and the line behind it. */
function cleanRef(text: string): string {
  const bare = text.trim().replace(/^@/, '').trim();
  const path = bare.replace(/^"(.*)"$/s, '$1').trim();
  return path.includes('\0') ? '' : path.replace(/:\d+(?::\d+)?$/, '');
}

/** The names on the way to the file; nothing for a path that begins outside of every folder. */
function parseChatRef(path: string): string[] | undefined {
  if (!path || path.length > MAX_REF_LENGTH || path.startsWith('~')) return undefined;
  const segments: string[] = [];
  for (const segment of path.replaceAll('\\', '/').split('/')) {
    if (segment === '..' && segments.pop() === undefined) return undefined;
    if (segment && segment !== '.' && segment !== '..') segments.push(segment);
  }
  return segments.length > 0 ? segments : undefined;
}

const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );

const folded = (text: string) => (CASE_INSENSITIVE_FS ? text.toLowerCase() : text);

/**
 * The file that ends as the path does, as much of it as can be found; the shortest of several. Git
 * also lists files that were deleted: they are passed over.
 */
async function bestFuzzyCandidate(
  root: string,
  files: readonly string[],
  segments: readonly string[],
): Promise<string | undefined> {
  const { compare } = new Intl.Collator();
  for (let length = Math.min(segments.length, MAX_FUZZY_TAIL_SEGMENTS); length > 0; length--) {
    const tail = `/${folded(segments.slice(-length).join('/'))}`;
    const found = files
      .filter((file) => `/${folded(file)}`.endsWith(tail))
      .sort(
        (left, right) => left.split('/').length - right.split('/').length || compare(left, right),
      );
    for (const file of found) if (await isFile(join(root, file))) return file;
  }
  return undefined;
}

const filesOf = async ({ root, path }: Root) => {
  if (root !== 'workspace') return walkRootFiles(path, MAX_ROOT_WALK_ENTRIES);
  const { entries } = await getWorkspaceFileIndex(path);
  return entries.flatMap((entry) => (entry.kind === 'file' ? entry.path : []));
};

const matchIn = ({ path, root, projectRoot }: Root, relativePath: string): ChatFileRefMatch => ({
  root,
  relativePath,
  absolutePath: join(path, relativePath),
  ...(projectRoot && { projectRoot }),
});

/** The stored file that "attachments/" and a hash mean; these words mean nothing else. */
async function findAttachment(path: string, folder: string): Promise<ChatFileRefMatch | null> {
  const [, hash = ''] = /^attachments\/([\da-f]{64})$/i.exec(path) ?? [];
  const match = matchIn({ root: 'attachments', path: folder }, hash.toLowerCase());
  return hash && (await isFile(match.absolutePath)) ? match : null;
}

/** Finds the file that a text from a chat means, in the folders that its session may see. */
export async function resolveChatFileRef(
  ref: string,
  { project, scratch, scratches, attachments }: ReferenceRoots,
): Promise<ChatFileRefMatch | null> {
  const cleaned = cleanRef(ref);
  const segments = parseChatRef(cleaned);
  if (!segments) return null;
  const path = cleaned.replaceAll('\\', '/');
  const roots: Root[] = [
    ...project.map(
      (one) => ({ root: 'workspace', path: resolve(one.path), projectRoot: one }) as const,
    ),
    ...(scratch ? [{ root: 'scratch', path: resolve(scratch) } as const] : []),
    { root: 'attachments', path: attachments },
  ];

  const isWhole = /^(?:\/|[a-z]:\/)/i.test(path);
  if (isWhole) {
    const target = resolve(cleaned);
    // A branch names files of the chat that it comes from.
    const root = [...roots, { root: 'scratch', path: scratches } as const].find(
      (one) => one.path !== target && pathIsWithin(one.path, target),
    );
    if (root && (await isFile(target))) {
      return matchIn(root, relative(root.path, target).split(sep).join('/'));
    }
  }
  if (/^attachments(?:\/|$)/i.test(path)) return findAttachment(path, attachments);

  for (const root of roots) {
    const exact = segments.join('/');
    if (!isWhole && (await isFile(join(root.path, exact)))) return matchIn(root, exact);
    const found = await bestFuzzyCandidate(root.path, await filesOf(root), segments);
    if (found) return matchIn(root, found);
  }
  return null;
}

/** A folder that belongs to no group of several. */
export const loneRoot = (path: string) => ({ path, name: basename(path) || path, primary: true });
