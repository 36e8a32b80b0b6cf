import { record } from '#shared/values';

/** Where a plugin, skill, MCP server or subagent is active, beside its own on and off. */
export interface ActivationScope {
  mode: 'global' | 'projects';
  /** Folders in normal form, no two the same. A global scope keeps them for a later switch back. */
  projects: string[];
}

/** As host-core stores it: the scope may be missing or broken, which means global. */
export interface ScopedItem {
  enabled?: unknown;
  scope?: unknown;
}

export const GLOBAL_SCOPE: ActivationScope = { mode: 'global', projects: [] };

/** Trimmed, with "/" between the parts and none at the end, save in "/" and "C:/". */
export function normalizeProjectPath(path: unknown): string {
  if (typeof path !== 'string') return '';
  let plain = path.trim().replaceAll('\\', '/');
  while (plain.length > 1 && plain.endsWith('/') && !plain.endsWith(':/')) {
    plain = plain.slice(0, -1);
  }
  return plain;
}

/** The last part of a path: what a project is called that nobody has named. */
export function projectFolderName(path: unknown): string {
  const plain = normalizeProjectPath(path);
  return plain.split('/').findLast((part) => part !== '') ?? plain;
}

const samePath = (left: string, right: string) => left.toLowerCase() === right.toLowerCase();

/** Whether a folder of a scope is the project's own folder or lies above it. */
export function projectPathMatches(entry: unknown, projectPath: unknown): boolean {
  const folder = normalizeProjectPath(entry);
  const project = normalizeProjectPath(projectPath);
  if (folder === '' || project === '') return false;
  const inside = folder.endsWith('/') ? folder : `${folder}/`;
  return (
    samePath(folder, project) ||
    (project.length > inside.length && samePath(project.slice(0, inside.length), inside))
  );
}

export function resolveScope(scope: unknown): ActivationScope {
  const { mode, projects } = record(scope) ?? {};
  if (mode !== 'global' && mode !== 'projects') return { ...GLOBAL_SCOPE, projects: [] };
  const kept: string[] = [];
  for (const entry of Array.isArray(projects) ? projects : []) {
    const path = normalizeProjectPath(entry);
    if (path !== '' && !kept.some((other) => samePath(other, path))) kept.push(path);
  }
  return { mode, projects: kept };
}

export function isActiveInProject(item: ScopedItem, projectPath: unknown): boolean {
  if (item.enabled !== true) return false;
  const { mode, projects } = resolveScope(item.scope);
  return mode === 'global' || projects.some((entry) => projectPathMatches(entry, projectPath));
}

/** The three states that the user sees. */
export function scopeState(item: ScopedItem): 'off' | 'projects' | 'global' {
  return item.enabled === true ? resolveScope(item.scope).mode : 'off';
}

/** Limits the scope to its projects and this one. */
export function addProjectToScope(scope: unknown, projectPath: unknown): ActivationScope {
  const { projects } = resolveScope(scope);
  return resolveScope({ mode: 'projects', projects: [...projects, projectPath] });
}

export function removeProjectFromScope(scope: unknown, projectPath: unknown): ActivationScope {
  const { mode, projects } = resolveScope(scope);
  const removed = normalizeProjectPath(projectPath);
  return { mode, projects: projects.filter((path) => !samePath(path, removed)) };
}
