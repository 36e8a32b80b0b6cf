import type { Contributions } from '#main/contributions';
import type { Backends, MainEvents } from '#main/core';
import { createProjectGroups, type ProjectGroups } from '#main/workspace';
import type { InstalledPluginRecord } from '#shared/host';
import { isActiveInProject } from '#shared/projects';

export interface CurrentWorkspaceOptions {
  backends: Backends;
  contributions: Pick<Contributions, 'arrange'>;
  events: Pick<MainEvents, 'workspace'>;
}

/** The folder that the window works in, and which plugins are active where. */
export interface CurrentWorkspace {
  /** Which folders belong to one project. */
  groups: ProjectGroups;
  currentWorkspacePath(): string | null;
  setCurrentWorkspacePath(path: string | null): void;
  /** Takes the place of what was remembered. What plugins add is listed in the order of the rows. */
  rememberPluginScopes(rows: InstalledPluginRecord[]): void;
  /** A plugin without a scope is active everywhere. */
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
  /** The folder that the window works in, for a plugin that is active there. */
  workspacePathFor(pluginId: string): string | null;
}

export function createCurrentWorkspace(options: CurrentWorkspaceOptions): CurrentWorkspace {
  const { backends, contributions, events } = options;
  const groups = createProjectGroups();
  const pluginScopes = new Map<string, unknown>();
  let current: string | null = null;

  function pluginActiveInProject(pluginId: string, projectPath?: string): boolean {
    const scope = pluginScopes.get(pluginId);
    return !scope || isActiveInProject({ enabled: true, scope }, projectPath);
  }

  const announce = () => events.workspace.emit(groups.pluginWorkspaceInfo(current));

  return {
    groups,
    currentWorkspacePath: () => current,

    setCurrentWorkspacePath(path) {
      if (path === current) return;
      current = path;
      announce();
      // Until host-core has told which folders belong together, each stands for itself.
      if (!groups.knownProjectGroups()) {
        void groups
          .refreshProjectGroups(backends.getHost())
          .then((changed) => changed && announce());
      }
    },

    rememberPluginScopes(rows) {
      contributions.arrange(rows.map(({ id }) => id));
      pluginScopes.clear();
      for (const { id, scope } of rows) if (id && scope) pluginScopes.set(id, scope);
    },

    pluginActiveInProject,
    workspacePathFor: (pluginId) =>
      current !== null && pluginActiveInProject(pluginId, current) ? current : null,
  };
}
