import { join } from 'node:path';
import { CodedError } from '#shared/errors';

/** Whether a folder can have the session's id as its name, and lie where it is looked for. */
export const namesOneFolder = (sessionId: string) =>
  !/[\\/\0]/.test(sessionId) && !/^\.*$/.test(sessionId);

/**
 * The session's own folder for temporary files; it may not be there yet. Ids of imported sessions
 * come from other programs, so an id that would lead elsewhere is refused.
 */
export function scratchFolder(dataDir: string, sessionId: string): string {
  if (!namesOneFolder(sessionId)) {
    throw new CodedError('INVALID_ARGUMENT', 'invalid session id');
  }
  return join(dataDir, 'scratch', sessionId);
}
