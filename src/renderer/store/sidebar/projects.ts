/*
 * Turns project paths, the user's marks and the opened projects into the lists that a user sees:
 * options to choose from, and the sidebar's sorted, filtered rows. Marks are looked up by
 * `folderKey`, so one folder keeps its marks however its path is written. For the sidebar, paths
 * are first merged by that key and archived ones dropped, then names and opening order are filled
 * in, and the sort comes last. Nothing here changes its arguments or keeps state between calls.
 */
import type { WorkspaceRecord } from '#shared/host';
import { projectFolderName, scopeFolderKey } from '#shared/projects';
import { mentions } from '#shared/search';
import type { SessionSort } from '#shared/sessions';
import { folderKey } from '../rules/folders.ts';
import type { ProjectMark, ProjectMeta } from '../state.ts';

/** The user's marks of a project, whichever way its path is written. */
export function projectMetaFor(
  path: string | null | undefined,
  projectMeta: ProjectMeta,
): ProjectMark | undefined {
  const key = folderKey(path);
  return key === undefined ? undefined : projectMeta[key];
}

export function isProjectPinned(path: string, projectMeta: ProjectMeta): boolean {
  return projectMetaFor(path, projectMeta)?.pinned === true;
}

export function isProjectArchived(path: string, projectMeta: ProjectMeta): boolean {
  return projectMetaFor(path, projectMeta)?.archived === true;
}

/** A project named after its folder. */
export function projectFromPath(path: string): WorkspaceRecord {
  // The path itself stands in where the folder name is empty.
  return { path, name: projectFolderName(path) || path };
}

export function projectDisplayName(path: string, name?: string): string {
  return name?.trim() || projectFromPath(path).name;
}

/** Projects to choose from, each folder once: those at the given paths, then all that are listed. */
export function projectOptions(
  paths: readonly (string | undefined)[],
  listed: readonly Pick<WorkspaceRecord, 'path' | 'name'>[],
): { path: string; name: string }[] {
  // The first entry for a folder wins, name included: a folder among `paths` is named after its
  // folder even if `listed` has another name for it.
  const options = new Map<string, { path: string; name: string }>();
  for (const { path: given, name } of [
    ...paths.map((path = '') => ({ path, name: '' })),
    ...listed,
  ]) {
    const path = given.trim();
    const key = scopeFolderKey(path);
    if (!key || options.has(key)) continue;
    options.set(key, { path, name: projectDisplayName(path, name) });
  }
  return [...options.values()];
}

interface SortedProject {
  path: string;
  name: string;
  createdAt?: number;
  openedAt?: number;
}

/**
 * Case and accents make no difference, so "App" and "app" compare as 0 and the next criterion
 * decides.
 */
const texts = new Intl.Collator(undefined, { sensitivity: 'base' });

/** Larger first, or smaller with `sign` -1. What has no time comes last either way. */
function compareTimestamps(left: number | undefined, right: number | undefined, sign = 1): number {
  const [known, other] = [Number.isFinite(left), Number.isFinite(right)];
  // For 5 and 9 the result is 4, which puts 9 first; with `sign` -1 it is -4. The branch for
  // missing times leaves `sign` out, so that they stay last in both directions.
  return known && other ? sign * (Number(right) - Number(left)) : Number(other) - Number(known);
}

/** Pinned projects first. */
export function sortProjects<Project extends SortedProject>(
  projects: readonly Project[],
  projectMeta: ProjectMeta,
  sort: SessionSort = 'recent',
): Project[] {
  // Projects without a place come after those with one, and two of them give 0.
  const orderOf = ({ path }: Project) =>
    projectMetaFor(path, projectMeta)?.order ?? Number.MAX_SAFE_INTEGER;
  const keyOf = ({ path }: Project) => folderKey(path) ?? path;
  const compare = (left: Project, right: Project): number => {
    switch (sort) {
      case 'name':
        return texts.compare(left.name || left.path, right.name || right.path);
      case 'created':
        return compareTimestamps(left.createdAt, right.createdAt);
      case 'oldest':
        return compareTimestamps(left.createdAt, right.createdAt, -1);
      case 'manual':
        return orderOf(left) - orderOf(right);
      default:
        return compareTimestamps(left.openedAt, right.openedAt);
    }
  };
  const isPinned = ({ path }: Project) => Number(isProjectPinned(path, projectMeta));
  // Each comparison is asked only when the one before gives 0. The key at the end settles ties, so
  // equal names or times don't leave the order to the input.
  return projects.toSorted(
    (left, right) =>
      isPinned(right) - isPinned(left) ||
      compare(left, right) ||
      texts.compare(keyOf(left), keyOf(right)),
  );
}

/** A project as the sidebar lists it. */
export interface SidebarProject {
  /** The path's `folderKey`. */
  key: string;
  path: string;
  name: string;
  pinned: boolean;
  /** The project's place in the order of opening, the latest highest. */
  openedAt: number;
}

/** The open projects and the active one, without those that are archived. */
export function sidebarProjects(state: {
  openProjectPaths: readonly string[];
  openProjects: readonly WorkspaceRecord[];
  workspace: WorkspaceRecord | null;
  projectMeta: ProjectMeta;
  projectSort: SessionSort;
}): SidebarProject[] {
  const { openProjectPaths, openProjects, workspace, projectMeta, projectSort } = state;
  // The active project is entered last, so its name replaces one from `openProjects`.
  const names = new Map(openProjects.map(({ path, name }) => [folderKey(path), name]));
  if (workspace) names.set(folderKey(workspace.path), workspace.name);

  const listed = new Map<string, SidebarProject>();
  // Being last gives the active project the highest `openedAt`: with "/a" and "/b" open and "/a"
  // active, "/a" gets 3 and "/b" 2.
  const paths = workspace ? [...openProjectPaths, workspace.path] : openProjectPaths;
  for (const [index, path] of paths.entries()) {
    const key = folderKey(path);
    if (!key || isProjectArchived(path, projectMeta)) continue;
    // A folder met again takes the later `openedAt` but keeps the first spelling of its path. A
    // name from the user's marks goes before the project's own.
    listed.set(key, {
      key,
      path: listed.get(key)?.path ?? path.trim(),
      name: projectDisplayName(path, projectMeta[key]?.name ?? names.get(key)),
      pinned: isProjectPinned(path, projectMeta),
      openedAt: index + 1,
    });
  }
  return sortProjects([...listed.values()], projectMeta, projectSort);
}

/** The projects whose name or path contains the words. */
export function filterProjects<Project extends Pick<SortedProject, 'path' | 'name'>>(
  projects: readonly Project[],
  query: string,
): Project[] {
  // The order stays as given, so sorted projects can be filtered without sorting again.
  return projects.filter(({ path, name }) => mentions([name, path], query));
}
