import { dirname } from 'node:path';
import type { SystemShell } from '#platform';
import { CodedError, messageOf } from '#shared/errors';
import { stripWinLongPrefix } from './paths.ts';

/** The system could not open an address or a path. The page tells the user which one. */
export const notOpened = (place: string, reason: string) =>
  new CodedError('OPEN_FAILED', `${place} could not be opened: ${reason}`, { place });

/** Shows a file or folder where it lies, in the user's file manager. */
export async function showInFolder(
  system: Pick<SystemShell, 'showItemInFolder'>,
  path: string,
): Promise<void> {
  const place = stripWinLongPrefix(path);
  try {
    await system.showItemInFolder(place);
  } catch (error) {
    throw notOpened(dirname(place), messageOf(error));
  }
}

/** Opens a file or folder in the program that the user has for it. */
export async function openPath(system: Pick<SystemShell, 'openPath'>, path: string): Promise<void> {
  const place = stripWinLongPrefix(path);
  const problem = await system.openPath(place);
  if (problem) throw notOpened(place, problem);
}
