import { lstat, readlink, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, normalize, relative, resolve, sep } from 'node:path';
import { isFolder as isFolderAt, pathIsWithin, withoutDevicePrefix } from '#node/files';
import { FOLDER_INSTRUCTIONS } from '#shared/documents';
import { CodedError } from '#shared/errors';
import type { ToolSession } from '../ports.ts';
import { placeOnStrangeServer } from './servers.ts';

/** A file or folder that a call names, with every link on the way to it followed. */
export interface Place {
  /** Absolute. Work on this path only, or a link could lead elsewhere after all. */
  path: string;
  root: 'workspace' | 'scratch' | 'outside';
  /** Short form for people and the model: relative inside the project, absolute elsewhere. */
  label: string;
  /** What it is called besides: in the call, and by links of the project that steer Git or the agent. */
  otherNames: readonly string[];
  isFolder: boolean;
  /** Whether it may be read without asking. */
  freeToRead: boolean;
  /** Whether it is the application's own data, and nobody's project. */
  isPrivate: boolean;
  /** Folders below it that a look into it must leave out. */
  hidden: readonly string[];
}

const MAX_LINKS = 40;

/** What steers Git or the agent at the top of a project, and may be a link to any other file there. */
const STEERING_LINKS = [
  '.git',
  '.wexa',
  '.wexa/SYSTEM.md',
  '.wexa/APPEND_SYSTEM.md',
  ...FOLDER_INSTRUCTIONS,
].map(normalize);

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/** `realpath` that also resolves what does not exist yet, so that a dangling link can't hide. */
export async function realPlace(path: string, links = 0): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
  }
  const parent = dirname(path);
  if (parent === path) return path;
  const inParent = join(await realPlace(parent, links), basename(path));
  const isLink = await lstat(inParent).then(
    (entry) => entry.isSymbolicLink(),
    () => false,
  );
  if (!isLink) return inParent;
  if (links >= MAX_LINKS) {
    throw new CodedError('WORKSPACE_PATH_DENIED', `${path}: too many links follow one another.`);
  }
  return realPlace(resolve(dirname(inParent), await readlink(inParent)), links + 1);
}

/** Those of the links that lead to the path, or to a folder around it. */
async function steeringLinksTo(path: string, project: string): Promise<string[]> {
  const found = STEERING_LINKS.map(async (link) => {
    // One that can't be followed leads nowhere.
    const place = await realPlace(join(project, link)).catch(() => undefined);
    return place !== undefined && pathIsWithin(place, path) ? [link] : [];
  });
  return (await Promise.all(found)).flat();
}

const expandHome = (path: string) =>
  path === '~' || /^~[\\/]/.test(path) ? join(homedir(), path.slice(1)) : path;

/** Git Bash for Windows calls the drive C "/c". */
export const fromGitBash = (path: string, platform: string = process.platform) =>
  platform === 'win32' ? path.replace(/^\/([a-z])(?:\/|$)/i, '$1:/') : path;

/** The folder that relative paths start from and that commands run in. */
export const baseFolder = (session: ToolSession) => session.projectPath ?? session.scratchPath;

/** Finds out where a path given by the model really leads. */
export async function locate(session: ToolSession, given: string): Promise<Place> {
  if (given.includes('\0')) {
    throw new CodedError('INVALID_ARGUMENT', 'The path holds a character that no path can have.');
  }
  const named = withoutDevicePrefix(resolve(baseFolder(session), fromGitBash(expandHome(given))));
  const onServer = await placeOnStrangeServer(session, named);
  if (onServer) {
    return {
      path: onServer,
      root: 'outside',
      label: onServer,
      otherNames: [],
      // Until it may be looked at, it stands for itself: a leave must not cover what lies beside it.
      isFolder: !session.isCallAllowed || (await isFolderAt(onServer)),
      freeToRead: false,
      isPrivate: false,
      hidden: [],
    };
  }
  const path = await realPlace(named);
  const isFolder = await isFolderAt(path);
  const privateFolders = await Promise.all(
    (session.privateFolders ?? []).map((folder) => realPlace(folder)),
  );
  // A path in a private folder belongs to a root only when the root lies in there as well.
  const belongsTo = (root: string) =>
    pathIsWithin(root, path) &&
    privateFolders.every(
      (folder) => !pathIsWithin(folder, path) || (folder !== root && pathIsWithin(folder, root)),
    );
  const holds = async (folders: readonly string[] | undefined) => {
    for (const folder of folders ?? []) if (belongsTo(await realPlace(folder))) return true;
    return false;
  };
  const place = {
    path,
    label: path,
    otherNames: [],
    isFolder,
    isPrivate: false,
    hidden: privateFolders.filter((folder) => folder !== path && pathIsWithin(path, folder)),
  };

  if (session.projectPath) {
    const project = await realPlace(session.projectPath);
    if (belongsTo(project)) {
      const label = relative(project, path).split(sep).join('/') || '.';
      const asNamed = relative(session.projectPath, named);
      const otherNames = [asNamed, ...(await steeringLinksTo(path, project))];
      return { ...place, root: 'workspace', label, otherNames, freeToRead: true };
    }
  }
  if (await holds(session.otherRoots)) return { ...place, root: 'workspace', freeToRead: true };
  if (await holds([session.scratchPath])) return { ...place, root: 'scratch', freeToRead: true };
  const { attachments, skillFolders } = session;
  const isAttachment =
    attachments !== undefined &&
    dirname(path) === (await realPlace(attachments.folder)) &&
    attachments.isOwn(basename(path));
  const freeToRead =
    isAttachment || (await holds(skillFolders)) || (await holds(session.inheritedFolders?.()));
  const isPrivate = !freeToRead && privateFolders.some((folder) => pathIsWithin(folder, path));
  return { ...place, root: 'outside', freeToRead, isPrivate };
}
