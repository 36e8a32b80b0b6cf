import { join, resolve } from 'node:path';
import { isFolder, readRegularFile } from '#node/files';
import type { WorkspaceRecord } from '#shared/host';

/** No name of a branch or folder is longer. */
const MAX_BYTES = 4096;

const textAt = async (path: string) => {
  const start = await readRegularFile(path, MAX_BYTES).catch(() => undefined);
  return start?.bytes.toString();
};

/** The folder of git's own files. In a further work tree, ".git" is a file that names it. */
async function storeOf(folder: string): Promise<string> {
  const store = join(folder, '.git');
  const named = /^gitdir: (.+)$/m.exec((await textAt(store)) ?? '')?.[1]?.trim();
  // Windows would sign the user in on another machine, only to look there.
  return named && !/^[\\/]{2}/.test(named) ? resolve(folder, named) : store;
}

/**
 * The workspace with the branch that is checked out there; without one outside a repository. It also
 * says when its folder is gone.
 */
export async function withGitBranch(workspace: WorkspaceRecord): Promise<WorkspaceRecord> {
  const head = await textAt(join(await storeOf(workspace.path), 'HEAD'));
  if (head === undefined) {
    return (await isFolder(workspace.path)) ? workspace : { ...workspace, isMissing: true };
  }
  const branch = /^ref:\s*refs\/heads\/(.+)$/m.exec(head)?.[1]?.trim();
  return { ...workspace, branch: branch || 'detached' };
}
