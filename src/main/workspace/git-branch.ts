import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Workspace } from '#shared/host';

/** The workspace with the branch that is checked out there; without one outside a repository. */
export async function withGitBranch(workspace: Workspace): Promise<Workspace> {
  const head = await readFile(join(workspace.path, '.git', 'HEAD'), 'utf8').catch(() => undefined);
  if (head === undefined) return workspace;
  const branch = /^ref:\s*refs\/heads\/(.+)$/m.exec(head)?.[1]?.trim();
  return { ...workspace, branch: branch || 'detached' };
}
