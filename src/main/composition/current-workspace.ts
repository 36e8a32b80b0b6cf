import type { PluginRuntime, PluginSurfaces } from '#main/plugins';
import { createProjectGroups } from '#main/workspace';
import type { HostClient, PluginRow } from '#shared/host';
import { isActiveInProject } from '#shared/projects';

export interface CurrentWorkspaceOptions {
  getHost(): HostClient | null;
  plugins: Pick<PluginRuntime, 'broadcastEvent'>;
  surfaces: Pick<PluginSurfaces, 'broadcast'>;
}

/** The folder that the window works in, and which plugins are active where. */
export function createCurrentWorkspace({ getHost, plugins, surfaces }: CurrentWorkspaceOptions) {
  const groups = createProjectGroups();
  const scopes = new Map<string, unknown>();
  let current: string | null = null;

  function announce(): void {
    const workspace = groups.pluginWorkspaceInfo(current);
    surfaces.broadcast('workspace:changed', workspace);
    plugins.broadcastEvent('workspace:changed', [workspace]);
  }

  return {
    groups,
    getCurrentWorkspacePath: () => current,

    setCurrentWorkspacePath(path: string | null): void {
      if (path === current) return;
      current = path;
      announce();
      // Until host-core has told which folders belong together, each stands for itself.
      if (!groups.knownProjectGroups()) {
        void groups.refreshProjectGroups(getHost()).then((changed) => changed && announce());
      }
    },

    rememberPluginScopes(rows: PluginRow[]): void {
      scopes.clear();
      for (const { id, scope } of rows) if (id && scope) scopes.set(id, scope);
    },

    /** A plugin without a scope is active everywhere. */
    pluginActiveInProject(pluginId: string, projectPath?: string): boolean {
      const scope = scopes.get(pluginId);
      return !scope || isActiveInProject({ enabled: true, scope }, projectPath);
    },
  };
}
