import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError, messageOf } from '#shared/errors';
import type { Core } from '../core.ts';
import type { RemovedSession } from './sessions.ts';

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

/** Removes the folder of a session that was taken away, once that is on disk. */
export function createScratchRemoval({ database, dataDir }: Core): (gone: RemovedSession) => void {
  // A fork has a higher number and begins with the same message: its prompts name the same files.
  const isNeeded = database.prepare<RemovedSession>(`
    SELECT 1 FROM sessions s WHERE s.id = @id OR s.number > @number AND EXISTS (
      SELECT 1 FROM messages m WHERE m.session = s.number AND m.id = @firstMessageId)`);

  async function remove(gone: RemovedSession) {
    try {
      if (isNeeded.get(gone)) return;
      await rm(scratchFolder(dataDir, gone.id), { recursive: true, force: true, maxRetries: 3 });
    } catch (error) {
      console.error(`warning: the files of a deleted session stay: ${messageOf(error)}`);
    }
  }
  return (gone) => void setImmediate(remove, gone);
}
