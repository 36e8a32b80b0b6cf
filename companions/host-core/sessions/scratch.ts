import { existsSync } from 'node:fs';
import { appendFile, mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError, messageOf } from '#shared/errors';
import type { Core } from '../core.ts';
import type { RemovedSession, Sessions } from './sessions.ts';

/**
 * The session's own folder for temporary files; nobody has made it yet. Ids of imported sessions
 * come from other programs, so an id that would lead elsewhere is refused.
 */
export function scratchFolder(dataDir: string, sessionId: string): string {
  if (/[\\/\0]/.test(sessionId) || /^\.*$/.test(sessionId)) {
    throw new CodedError('INVALID_ARGUMENT', 'invalid session id');
  }
  return join(dataDir, 'scratch', sessionId);
}

/** Lists the sessions whose folders belong to the one that it lies in. */
const INHERITED = '.inherited';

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
    const list = await readFile(join(folder, INHERITED), 'utf8').catch(() => '');
    const ids = [gone.id, ...list.split('\n').filter((id) => id && !sessions.find(id))];
    const heir = sessions.heirOf(gone);
    if (heir) {
      const place = scratchFolder(dataDir, heir);
      await mkdir(place, { recursive: true });
      await appendFile(join(place, INHERITED), `${ids.join('\n')}\n`);
      return;
    }
    // The list is in the last to go.
    for (const id of ids.toReversed()) {
      await rm(scratchFolder(dataDir, id), { recursive: true, force: true, maxRetries: 3 });
    }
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
