import type { WorkspaceRecord } from '#shared/host';
import { folderKey } from '../rules/folders.ts';
import type { ProjectMeta } from '../state.ts';

const isSameProject = (key: string) => (path: string) => folderKey(path) === key;

/** The project under the name that the user has given it. */
export function withProjectDisplayName<Project extends WorkspaceRecord>(
  project: Project,
  projectMeta: ProjectMeta,
): Project {
  const name = projectMeta[folderKey(project.path) ?? '']?.name;
  return name ? { ...project, name } : project;
}

/** The paths with this one as the latest. */
export function promoteProjectPath(paths: string[], path: string): string[] {
  return folderKey(path) ? [...removeProjectPath(paths, path), path] : paths;
}

export function removeProjectPath(paths: string[], path: string): string[] {
  const key = folderKey(path);
  return key ? paths.filter((other) => !isSameProject(key)(other)) : paths;
}

/** Brings what is known of a project up to date, or adds it. */
export function upsertWorkspace(
  projects: WorkspaceRecord[],
  workspace: WorkspaceRecord,
): WorkspaceRecord[] {
  const key = folderKey(workspace.path);
  if (!key) return projects;
  const position = projects.findIndex(({ path }) => isSameProject(key)(path));
  if (position < 0) return [...projects, workspace];
  const { isMissing: _, ...known } = { ...projects[position] };
  return projects.with(position, { ...known, ...workspace });
}
