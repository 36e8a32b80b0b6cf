import { join } from 'node:path';
import { readRegularFile } from '#main/core';
import type { Workspace } from '#shared/host';

/** No name of a branch is longer. */
const MAX_HEAD_BYTES = 4096;

/** The workspace with the branch that is checked out there; without one outside a repository. */
export async function withGitBranch(workspace: Workspace): Promise<Workspace> {
  const path = join(workspace.path, '.git', 'HEAD');
  const head = await readRegularFile(path, MAX_HEAD_BYTES).catch(() => undefined);
  if (head === undefined) return workspace;
  const branch = /^ref:\s*refs\/heads\/(.+)$/m.exec(head.bytes.toString())?.[1]?.trim();
  return { ...workspace, branch: branch || 'detached' };
}
