import { realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { pathIsWithin } from '#node/files';
import { record } from '#shared/values';

/** How the agent names a file that the user has added to a prompt. */
const ATTACHMENT = /^attachments[\\/][0-9a-f]{64}$/;

export const isMissing = (error: unknown) =>
  ['ENOENT', 'ENOTDIR'].includes(String(record(error)?.code));

/** The folders whose files a session may send to the service. */
export interface MediaFolders {
  dataDir: string;
  scratchPath: string;
  projectPath?: string | undefined;
  /** Folders of the chats that this one was branched off: its messages name their files. */
  inheritedPaths: readonly string[];
}

/** The file that a reference of the agent names, before its links are followed. */
export const placeOf = (reference: string, { dataDir, scratchPath, projectPath }: MediaFolders) =>
  resolve(ATTACHMENT.test(reference) ? dataDir : (projectPath ?? scratchPath), reference);

/** The same folders without links on the way. Those that don't exist are left out. */
export async function rootsOf(session: MediaFolders) {
  const { dataDir, scratchPath, projectPath, inheritedPaths } = session;
  const folders = [projectPath, scratchPath, ...inheritedPaths, join(dataDir, 'attachments')];
  const found = await Promise.all(
    folders.map((folder) =>
      folder
        ? realpath(folder).catch((error) => {
            if (isMissing(error)) return undefined;
            throw error;
          })
        : undefined,
    ),
  );
  return found.filter((root) => root !== undefined);
}

export const withinMediaRoot = (roots: readonly string[], path: string) =>
  roots.some((root) => path !== root && pathIsWithin(root, path));
