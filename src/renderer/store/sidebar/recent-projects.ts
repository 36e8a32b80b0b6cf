/*
 * Keeps the list of recent projects as one JSON array in the page's storage. Each change loads the
 * stored list, builds a new array, writes it whole and answers it, so no state lives in memory
 * between calls. Entries are matched by `sameFolder`, so two spellings of one folder share an
 * entry. Reading turns a failure into an empty list, while a failed write throws to the caller.
 */
import { record } from '#shared/values';
import { sameFolder } from '../rules/folders.ts';
import { readStored } from '../storage.ts';

/** A project that was worked in, open or not. */
export interface RecentProject {
  path: string;
  name: string;
  branch?: string;
  /** Milliseconds since the epoch. */
  openedAt: number;
  pinned?: boolean;
  color: string;
}

const RECENT_PROJECTS_KEY = 'wexa.desktop.recentProjects';
const RECENT_PROJECTS_LIMIT = 24;
const RECENT_PROJECT_COLORS = ['#6b6b6b', '#5d5d5d', '#4f4f4f', '#414141', '#383838', '#303030'];

/** Always the same colour for the same path. */
export function recentProjectColor(path: string): string {
  let hash = 0;
  for (let index = 0; index < path.length; index += 1) {
    // The unsigned shift keeps the hash from 0 to 2^32 - 1, so the remainder below is never
    // negative and always hits a colour.
    hash = (Math.imul(hash, 31) + path.charCodeAt(index)) >>> 0;
  }
  return RECENT_PROJECT_COLORS[hash % RECENT_PROJECT_COLORS.length] ?? '';
}

/**
 * Only `path` and `name` are checked, so the other fields may be missing in a stored entry.
 */
const isRecentProject = (value: unknown): value is RecentProject =>
  typeof record(value)?.path === 'string' && typeof record(value)?.name === 'string';

/**
 * Without `|| 0`, a missing `openedAt` would make the difference NaN; such entries sort as the
 * oldest.
 */
const ordered = (projects: readonly RecentProject[]) =>
  projects.toSorted(
    (left, right) =>
      Number(right.pinned === true) - Number(left.pinned === true) ||
      (right.openedAt || 0) - (left.openedAt || 0),
  );

/** Pinned ones first, then the latest. */
export function loadRecentProjects(): RecentProject[] {
  const stored = readStored(RECENT_PROJECTS_KEY);
  return Array.isArray(stored) ? ordered(stored.filter(isRecentProject)) : [];
}

/** Unlike reading, writing fails when the page's storage does. */
function store(projects: RecentProject[]): RecentProject[] {
  localStorage.setItem(RECENT_PROJECTS_KEY, JSON.stringify(projects));
  return projects;
}

export function recordRecentProject(
  { path, name, branch }: Pick<RecentProject, 'path' | 'name' | 'branch'>,
  now = Date.now(),
): RecentProject[] {
  const projects = loadRecentProjects();
  const earlier = projects.find((project) => sameFolder(project.path, path));
  // The pin and colour carry over from the earlier entry; the branch does not, so a call without
  // one drops it.
  const latest: RecentProject = {
    path,
    name,
    ...(branch && { branch }),
    openedAt: now,
    ...(earlier?.pinned !== undefined && { pinned: earlier.pinned }),
    color: earlier?.color ?? recentProjectColor(path),
  };
  const others = projects.filter((project) => !sameFolder(project.path, path));
  // The others come sorted with pinned ones first, so the cut takes the oldest unpinned entry
  // before any pinned one.
  return store([latest, ...others].slice(0, RECENT_PROJECTS_LIMIT));
}

export function setRecentProjectPinned(path: string, pinned: boolean): RecentProject[] {
  const projects = loadRecentProjects().map((project) =>
    sameFolder(project.path, path) ? { ...project, pinned } : project,
  );
  return store(ordered(projects));
}

export function renameRecentProject(path: string, name: string): RecentProject[] {
  const projects = loadRecentProjects().map((project) =>
    sameFolder(project.path, path) ? { ...project, name } : project,
  );
  return store(projects);
}

export function removeRecentProject(path: string): RecentProject[] {
  return store(loadRecentProjects().filter((project) => !sameFolder(project.path, path)));
}
