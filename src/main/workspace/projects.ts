/*
 * Carries out the requests about the current workspace, the known projects and the project groups.
 * Host-core does the keeping; after it has agreed to a new or cleared workspace, the current path
 * of the application follows. Paths and names are trimmed and checked here before host-core is
 * called. After a group is created, renamed or updated, the remembered groups are read again in
 * the background.
 */
import { resolve } from 'node:path';
import { type Backends, openPath } from '#main/core';
import { isFolder } from '#node/files';
import type { SystemShell } from '#platform';
import { CodedError } from '#shared/errors';
import type { RequestArgs } from '#shared/ipc';
import { trimmed } from '#shared/values';
import type { createProjectFolderPicker } from './folder-picker.ts';
import { withGitBranch } from './git-branch.ts';
import { managedProjectPath, projectPathOf } from './managed-project.ts';
import type { ProjectGroups } from './project-groups.ts';

type PickFolders = ReturnType<typeof createProjectFolderPicker>;

export interface ProjectCommandOptions {
  pickFolders: PickFolders;
  backends: Backends;
  system: Pick<SystemShell, 'openPath'>;
  currentWorkspacePath(): string | null;
  /** Also tells plugins. */
  setCurrentWorkspacePath(path: string | null): void;
  groups: Pick<ProjectGroups, 'rememberProjectGroups' | 'refreshProjectGroups'>;
  /** The project to begin with where there is none. */
  seedWorkspacePath?: string | undefined;
}

const invalid = (message: string) => new CodedError('INVALID_ARGUMENT', message);

/** The folder that the window works in, and the projects that host-core keeps. */
export function createProjectCommands(options: ProjectCommandOptions) {
  const { backends, system, currentWorkspacePath, setCurrentWorkspacePath, groups } = options;
  const { host } = backends;
  const { pickFolders, seedWorkspacePath } = options;

  // The current path changes after host-core has answered, so a refusal leaves the application in
  // the project it had. The path kept is the one in the answer, not the one asked for.
  async function set(path: string) {
    const { workspace } = await host().call('workspace.set', { path });
    setCurrentWorkspacePath(workspace.path);
    return { workspace: await withGitBranch(workspace) };
  }

  async function clear() {
    const answer = await host().call('workspace.clear');
    setCurrentWorkspacePath(null);
    return answer;
  }

  // A failed attempt counts as having no project: get then answers with a null workspace and does
  // not fail.
  async function seedWorkspace() {
    if (!seedWorkspacePath) return undefined;
    const setting = host().call('workspace.set', { path: seedWorkspacePath });
    return (await setting.catch(() => undefined))?.workspace;
  }

  return {
    async get() {
      // The default is worked out just when the answer holds no workspace, so an existing one is
      // not replaced by the seed.
      const { workspace = await seedWorkspace() } = await host().call('workspace.get');
      return { workspace: workspace ? await withGitBranch(workspace) : null };
    },
    list: () => host().call('projects.list'),
    set,
    clear,

    async open() {
      // The result is dropped on purpose: if there is no host to be had, this throws before the
      // user is shown a dialog.
      host();
      const [path] = await pickFolders();
      // An empty choice leaves path undefined, which is told as canceled without touching the
      // current workspace.
      return path ? { ...(await set(path)), canceled: false } : { workspace: null, canceled: true };
    },

    async pickFolders() {
      const folders = await pickFolders({ multiple: true });
      return { folders, canceled: folders.length === 0 };
    },

    async remove(request: { path: string }) {
      // Checks the text alone and not the disk, so a project whose folder has been deleted can
      // still be removed.
      const path = projectPathOf(request?.path);
      const { removed, sessionsRemoved } = await host().call('projects.remove', { path });
      const current = currentWorkspacePath();
      // Both paths are resolved before they are compared, so "/work/api/" as current path still
      // matches a removed "/work/api". Removing another project leaves the current one alone.
      if (removed && current && resolve(current) === path) await clear();
      return { removed, sessionsRemoved };
    },

    async openFolder(given: string) {
      const path = await managedProjectPath(host(), given, 'folder not found');
      await openPath(system, path);
      return { ok: true, path };
    },

    async listGroups() {
      const answer = await host().call('project.groups.list');
      // The answer is at hand anyway, so it also becomes what the application knows of the groups.
      groups.rememberProjectGroups(answer.groups);
      return answer;
    },

    async createGroup(request: RequestArgs<'projectGroupCreate'>[0]) {
      const answer = await host().call('project.group.create', await checkedGroup(request));
      // Not awaited, so the page gets its answer without waiting for the second call. The refresh
      // turns a failed call into "nothing known", so nothing is left unhandled, and it accepts a
      // missing host.
      void groups.refreshProjectGroups(backends.getHost());
      return answer;
    },

    async renameGroup(request: RequestArgs<'projectGroupRename'>[0]) {
      const groupId = trimmed(request?.groupId);
      const name = trimmed(request?.name);
      if (!groupId || !name) throw invalid('project group id and name required');
      const answer = await host().call('project.group.rename', { groupId, name });
      void groups.refreshProjectGroups(backends.getHost());
      return answer;
    },

    async updateGroup(request: RequestArgs<'projectGroupUpdate'>[0]) {
      const groupId = trimmed(request?.groupId);
      const missing = 'project group id, name and folders required';
      if (!groupId) throw invalid(missing);
      // The id is checked first, then name and folders by the same rules as for a new group, with
      // a message that also names the id.
      const group = { groupId, ...(await checkedGroup(request, missing)) };
      const answer = await host().call('project.group.update', group);
      void groups.refreshProjectGroups(backends.getHost());
      return answer;
    },
  };
}

/** A name, and folders that are there, each once. */
async function checkedGroup(
  request: { name: string; folders: string[] },
  missing = 'project group name and folders required',
) {
  const name = trimmed(request?.name);
  const given = Array.isArray(request?.folders) ? request.folders : [];
  // For example, " /a/b/ ", "/a/b" and 3 become just "/a/b": what is not text or is blank drops
  // out, and the set merges equal paths after resolving. A set keeps the order of first
  // appearance, so the first folder given stays first.
  const folders = [
    ...new Set(given.flatMap((path) => trimmed(path) ?? []).map((path) => resolve(path))),
  ];
  if (!name || folders.length === 0) throw invalid(missing);
  // One folder that is missing or is a file refuses the whole group, before host-core hears of it.
  if (!(await Promise.all(folders.map(isFolder))).every(Boolean)) {
    throw invalid('project group folders must be directories');
  }
  return { name, folders };
}
