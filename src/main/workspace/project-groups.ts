import process from 'node:process';
import type { OpenWorkspace } from '#main/core';
import type { HostClient, ProjectGroup } from '#shared/host';
import { sameFolder } from '#shared/projects';

/** The folders that a project adds to the given one; nothing for a folder of its own. */
type WorkspaceRoots = Pick<OpenWorkspace, 'projectId' | 'roots'>;

const REFRESH_TIMEOUT_MS = 5000;

/**
 * Which folders belong together, as host-core last told. Until then, and after a failed refresh,
 * each folder is a project of its own.
 */
export interface ProjectGroups {
  /** Takes the place of what was known. */
  rememberProjectGroups(groups: ProjectGroup[] | undefined): void;
  /** Nothing until they were read once. */
  knownProjectGroups(): ProjectGroup[] | undefined;
  /** Answers whether anything changed. Never fails; without host-core it leaves all as it is. */
  refreshProjectGroups(host: HostClient | null | undefined): Promise<boolean>;
  /** The folders that belong together with one. */
  workspaceRootsFor(path: string | null | undefined): WorkspaceRoots;
  /** Every folder of the project that holds this one. */
  projectFolderPaths(path: string | null | undefined): string[];
  /** The workspace as plugins learn it. */
  pluginWorkspaceInfo(path: string | null | undefined): OpenWorkspace | null;
}

export function createProjectGroups(platform: string = process.platform): ProjectGroups {
  const isSame = (left: string, right: string) => sameFolder(left, right, platform);
  let known: ProjectGroup[] | undefined;

  function workspaceRootsFor(path: string | null | undefined): WorkspaceRoots {
    if (!path) return {};
    const group = known?.find(({ roots }) => roots.some((root) => isSame(root.path, path)));
    if (!group) return {};
    return {
      projectId: group.id,
      roots: [...group.roots]
        .sort((left, right) => left.position - right.position)
        .map((root) => ({
          path: root.path,
          name: root.name,
          primary: isSame(root.path, group.primaryPath),
        })),
    };
  }

  return {
    rememberProjectGroups(groups: ProjectGroup[] | undefined): void {
      known = groups && [...groups];
    },

    knownProjectGroups: (): ProjectGroup[] | undefined => known,

    async refreshProjectGroups(host: HostClient | null | undefined): Promise<boolean> {
      if (!host?.isAvailable()) return false;
      const answer = await host
        .call('project.groups.list', undefined, REFRESH_TIMEOUT_MS)
        .catch(() => undefined);
      const before = JSON.stringify(known);
      known = Array.isArray(answer?.groups) ? answer.groups : undefined;
      return JSON.stringify(known) !== before;
    },

    workspaceRootsFor,

    projectFolderPaths(path: string | null | undefined): string[] {
      if (!path) return [];
      return workspaceRootsFor(path).roots?.map((root) => root.path) ?? [path];
    },

    pluginWorkspaceInfo(path: string | null | undefined): OpenWorkspace | null {
      if (!path) return null;
      const name = path.split(/[\\/]/).findLast(Boolean) ?? path;
      return { path, name, ...workspaceRootsFor(path) };
    },
  };
}
