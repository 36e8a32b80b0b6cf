import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute } from 'node:path';
import { CodedError } from '#shared/errors';
import { record, trimmed } from '#shared/values';

/** A folder as people name it, home by its sign. */
async function existingFolder(given: unknown): Promise<unknown> {
  const path = trimmed(given);
  if (!path) return given;
  const folder = path.replace(/^~(?=$|[\\/])/, () => homedir());
  const found = isAbsolute(folder) ? await stat(folder).catch(() => undefined) : undefined;
  if (found?.isDirectory()) return folder;
  throw new CodedError('NOT_FOUND', `there is no folder ${path}`);
}

/**
 * The arguments with the folder of a project as it is on the disk. The window lets its user choose
 * one; others write it, and one that isn't there would stay among the projects.
 */
export async function withRealFolder(operation: string, args: unknown[]): Promise<unknown[]> {
  const [first, ...others] = args;
  if (operation === 'project/set') return [await existingFolder(first), ...others];
  const request = record(first);
  const isForProject = operation === 'session/create' || operation === 'session/moveProject';
  if (!isForProject || !trimmed(request?.projectPath)) return args;
  return [{ ...request, projectPath: await existingFolder(request?.projectPath) }, ...others];
}
