import type { SystemShell } from '#platform';
import { CodedError } from '#shared/errors';
import { stripWinLongPrefix } from './paths.ts';

/** The system could not open an address or a path. The page tells the user which one. */
export const notOpened = (place: string, reason: string) =>
  new CodedError('OPEN_FAILED', `${place} could not be opened: ${reason}`, { place });

/** Opens a file or folder in the program that the user has for it. */
export async function openPath(system: Pick<SystemShell, 'openPath'>, path: string): Promise<void> {
  const place = stripWinLongPrefix(path);
  const problem = await system.openPath(place);
  if (problem) throw notOpened(place, problem);
}
