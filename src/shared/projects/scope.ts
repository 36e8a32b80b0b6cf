import { record } from '#shared/values';
import { normalizeProjectPath, scopeFolderKey } from './folders.ts';

/**
 * The projects in which a plugin, skill, MCP server or subagent is active, beside its own on and
 * off.
 */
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

/** Whether a folder of a scope is the project's own folder or lies above it. */
export function projectPathMatches(entry: unknown, projectPath: unknown): boolean {
  const folder = scopeFolderKey(entry);
  const project = scopeFolderKey(projectPath);
  if (folder === '' || project === '') return false;
  const inside = folder.endsWith('/') ? folder : `${folder}/`;
  return folder === project || (project.length > inside.length && project.startsWith(inside));
}

export function resolveScope(scope: unknown): ActivationScope {
  const { mode, projects } = record(scope) ?? {};
  if (mode !== 'global' && mode !== 'projects') return { ...GLOBAL_SCOPE, projects: [] };
  const kept = new Map<string, string>();
  for (const entry of Array.isArray(projects) ? projects : []) {
    const key = scopeFolderKey(entry);
    if (key !== '' && !kept.has(key)) kept.set(key, normalizeProjectPath(entry));
  }
  return { mode, projects: [...kept.values()] };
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
  const removed = scopeFolderKey(projectPath);
  return { mode, projects: projects.filter((path) => scopeFolderKey(path) !== removed) };
}
