/*
 * Turns the project path that a page sends into an absolute folder path, and lets it through if
 * host-core lists that project and the folder is on disk. The list is asked first, so the disk is
 * not asked about a folder that is no known project.
 */
import { resolve } from 'node:path';
import { isFolder } from '#node/files';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { trimmed } from '#shared/values';

export function projectPathOf(value: unknown): string {
  const path = trimmed(value);
  if (!path) throw new CodedError('INVALID_ARGUMENT', 'project path required');
  return resolve(path);
}

/** The folder of a project that the application knows. Pages name it, so any other is refused. */
export async function managedProjectPath(
  host: HostClient,
  value: unknown,
  gone = 'project folder not found',
): Promise<string> {
  const folder = projectPathOf(value);
  const { projects } = await host.call('projects.list');
  // Both sides are resolved, so "/work/api/" and "/work/api" count as the same; a difference in
  // letter case still keeps them apart.
  if (!projects.some(({ path }) => resolve(path.trim()) === folder)) {
    throw new CodedError('NOT_FOUND', 'project not found');
  }
  if (!(await isFolder(folder))) throw new CodedError('NOT_FOUND', gone);
  return folder;
}
