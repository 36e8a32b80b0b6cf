import { constants, existsSync } from 'node:fs';
import { appendFile, cp, lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  namesOneFolder,
  readRegularFileSync,
  requireRegularFile,
  scratchFolder,
} from '#node/files';
import { messageOf } from '#shared/errors';
import type { Core } from '../core.ts';
import type { RemovedSession, Sessions } from './sessions.ts';

/** Lists the sessions whose folders belong to the one that it lies in. */
const INHERITED = '.inherited';

const MAX_LIST_BYTES = 1024 * 1024;

/** The ids in a list. The agent can write to it, too, or put something else in its place. */
function listedIn(folder: string): string[] {
  try {
    const { bytes } = readRegularFileSync(join(folder, INHERITED), MAX_LIST_BYTES);
    return bytes.toString().split('\n').filter(namesOneFolder);
  } catch {
    return [];
  }
}

/**
 * The folders of earlier sessions whose files a fork names, also of those that were deleted. Nothing
 * but a fork has any.
 */
export function inheritedFolders(
  dataDir: string,
  sessions: Pick<Sessions, 'find' | 'originsOf'>,
  sessionId: string,
): string[] {
  const session = sessions.find(sessionId);
  if (!session) return [];
  const origins = sessions.originsOf(session);
  const deleted = [...origins, sessionId].flatMap((id) =>
    // The agent must not get into other chats by it.
    listedIn(scratchFolder(dataDir, id)).filter((named) => !sessions.find(named)),
  );
  return [...origins, ...deleted].map((id) => scratchFolder(dataDir, id));
}

/** These belong to calls that order films and pictures. A fork reads the receipts where they are. */
const OF_CALLS = /^(?:platform-media|.*\.part)$/;
/** A picture was ordered, and has not arrived yet. Whoever knows its name can fetch it for nothing. */
const ORDERED = /\.ordered$/;

/** Node.js refuses to copy these, and the folder around them. */
const SPECIAL: readonly unknown[] = [
  'ERR_FS_CP_SOCKET',
  'ERR_FS_CP_FIFO_PIPE',
  'ERR_FS_CP_UNKNOWN',
];

/** Copies a file, link or folder. Leaves out what belongs to programs that run. */
async function copyPlain(source: string, target: string): Promise<void> {
  const usual = {
    recursive: true,
    mode: constants.COPYFILE_FICLONE,
    verbatimSymlinks: true,
  };
  try {
    await cp(source, target, usual);
  } catch (error) {
    if (!SPECIAL.includes((error as NodeJS.ErrnoException).code)) throw error;
    // Takes forty times as long for each file.
    await cp(source, target, {
      ...usual,
      async filter(path) {
        const entry = await lstat(path);
        return entry.isDirectory() || entry.isFile() || entry.isSymbolicLink();
      },
    });
  }
}

export const removeScratch = (dataDir: string, sessionId: string): Promise<void> =>
  rm(scratchFolder(dataDir, sessionId), { recursive: true, force: true, maxRetries: 3 });

export interface ScratchCopy {
  /** Without them, nothing but what was ordered is copied. */
  withFiles: boolean;
  /** What a running turn has ordered is its own. */
  withOrders: boolean;
}

/** Gives a new session a copy of another one's files, where it has any and they can be copied. */
export async function copyScratch(
  dataDir: string,
  from: string,
  to: string,
  { withFiles, withOrders }: ScratchCopy,
): Promise<void> {
  const [source, target] = [scratchFolder(dataDir, from), scratchFolder(dataDir, to)];
  if (!existsSync(source)) return;
  const isMeant = (name: string) =>
    ORDERED.test(name) ? withOrders : withFiles && name !== INHERITED && !OF_CALLS.test(name);
  try {
    const names = (await readdir(source)).filter(isMeant);
    if (names.length === 0) return;
    await mkdir(target, { recursive: true });
    for (const name of names) await copyPlain(join(source, name), join(target, name));
  } catch (error) {
    // Better none than half of them: they can still be read where they are.
    await removeScratch(dataDir, to);
    console.error(`warning: a fork has no copy of its files: ${messageOf(error)}`);
  }
}

/**
 * Removes the folder of a session that was taken away, once that is on disk. As long as a fork names
 * its files, the folder belongs to that one.
 */
export function createScratchRemoval(
  { dataDir }: Core,
  sessions: Pick<Sessions, 'find' | 'heirOf'>,
): (gone: RemovedSession) => void {
  async function remove(gone: RemovedSession) {
    const folder = scratchFolder(dataDir, gone.id);
    if (!existsSync(folder) || sessions.find(gone.id)) return;
    const ids = [gone.id, ...listedIn(folder).filter((id) => !sessions.find(id))];
    const heir = sessions.heirOf(gone);
    if (heir) {
      const place = scratchFolder(dataDir, heir);
      await mkdir(place, { recursive: true });
      const list = join(place, INHERITED);
      // Whoever writes to a pipe waits for ever.
      if (existsSync(list)) await requireRegularFile(list);
      await appendFile(list, `${ids.join('\n')}\n`);
      return;
    }
    // The list is in the last to go.
    for (const id of ids.toReversed()) await removeScratch(dataDir, id);
  }

  let removal: Promise<unknown> = Promise.resolve();
  const removeNext = (gone: RemovedSession) => {
    // One after the other: the heir may be the next to go.
    removal = removal
      .then(() => remove(gone))
      .catch((error) => {
        console.error(`warning: the files of a deleted session stay: ${messageOf(error)}`);
      });
  };
  return (gone) => void setImmediate(removeNext, gone);
}
