export {
  createProjectGroups,
  type PluginWorkspaceInfo,
  type ProjectGroups,
  type WorkspaceRoots,
} from './project-groups.ts';
