import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import { pathIsWithin, scratchFolder } from '#node/files';

/** The folders that a session's attachments may lie in. */
export interface SessionPlaces {
  dataDir: string;
  sessionId: string;
  projectPath?: string;
}

export interface ResolvedPromptPath {
  /** The file itself, behind all links. */
  absolute: string;
  root: 'scratch' | 'attachment' | 'project';
}

/** How the transcript names a stored file: this, and the hash of its content. */
export const STORE = 'attachments';

const storeFolder = ({ dataDir }: SessionPlaces) => join(dataDir, STORE);

function candidate({ dataDir, projectPath }: SessionPlaces, path: string): string | undefined {
  if (isAbsolute(path)) return path;
  if (path.startsWith(`${STORE}/`)) return join(dataDir, path);
  return projectPath && join(projectPath, path);
}

/** The file that a prompt names; nothing when there is none, or when it lies somewhere else. */
export async function resolvePromptPath(
  places: SessionPlaces,
  path: string,
): Promise<ResolvedPromptPath | undefined> {
  const named = candidate(places, path.trim());
  if (!path.trim() || !named) return undefined;
  const real = (folder: string) => realpath(folder).catch(() => undefined);
  const absolute = await real(named);
  if (!absolute) return undefined;

  const roots = [
    ['scratch', scratchFolder(places.dataDir, places.sessionId)],
    ['attachment', storeFolder(places)],
    ['project', places.projectPath],
  ] as const;
  for (const [root, folder] of roots) {
    const realFolder = folder && (await real(folder));
    if (!realFolder || !pathIsWithin(realFolder, absolute)) continue;
    const isFile = await stat(absolute).then(
      (found) => found.isFile(),
      () => false,
    );
    return isFile ? { absolute, root } : undefined;
  }
  return undefined;
}

/** A path as the agent would write it: from the project on, where it lies in there. */
export function displayPromptPath(
  { absolute, root }: ResolvedPromptPath,
  { projectPath }: SessionPlaces,
): string {
  if (root !== 'project' || !projectPath) return absolute;
  const path = relative(projectPath, absolute);
  return path && !path.startsWith('..') ? path : absolute;
}
