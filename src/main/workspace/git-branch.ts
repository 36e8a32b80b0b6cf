import { join } from 'node:path';
import { readRegularFile } from '#main/core';
import type { Workspace } from '#shared/host';
import { isFolder } from './managed-project.ts';

/** No name of a branch is longer. */
const MAX_HEAD_BYTES = 4096;

/**
 * The workspace with the branch that is checked out there; without one outside a repository. It also
 * says when its folder is gone.
 */
export async function withGitBranch(workspace: Workspace): Promise<Workspace> {
  const path = join(workspace.path, '.git', 'HEAD');
  const head = await readRegularFile(path, MAX_HEAD_BYTES).catch(() => undefined);
  if (head === undefined) {
    return (await isFolder(workspace.path)) ? workspace : { ...workspace, isMissing: true };
  }
  const branch = /^ref:\s*refs\/heads\/(.+)$/m.exec(head.bytes.toString())?.[1]?.trim();
  return { ...workspace, branch: branch || 'detached' };
}
