import type { SessionMark, SessionMeta, SessionSort } from '#shared/sessions';
import { listOf, record, trimmed } from '#shared/values';
import { folderKey } from '../rules/folders.ts';
import type { ProjectMark, ProjectMeta } from '../state.ts';
import { readStored, writeStored } from '../storage.ts';

/** The user's arrangement of the sidebar. It is stored, and outlives the application. */
export interface SidebarPreferences {
  sessionMeta: SessionMeta;
  projectMeta: ProjectMeta;
  projectSort: SessionSort;
  sessionView: { sort: SessionSort; archived: boolean };
  /** The latest opened last. */
  openProjectPaths: string[];
}

const PREFERENCES_KEY = 'wexa.desktop.sidebarPreferences';
/** Keys of older versions, which kept lists of pinned things. They are read, never changed. */
const PINNED_SESSIONS_KEY = 'wexa.desktop.pinnedSessions';
const PINNED_PROJECTS_KEY = 'wexa.desktop.pinnedProjects';

/** The longest name that the user can give a project, in characters. */
export const MAX_PROJECT_NAME_LENGTH = 80;

/** A project's name as it is kept; nothing for one that is empty or too long. */
export function projectName(value: unknown): string | undefined {
  const name = trimmed(value);
  return name && [...name].length <= MAX_PROJECT_NAME_LENGTH ? name : undefined;
}

const pathKey = (value: unknown) => (typeof value === 'string' ? folderKey(value) : undefined);

/** The named members that are yes or no. */
function flags<Name extends string>(value: unknown, names: readonly Name[]) {
  const known = names
    .map((name) => [name, record(value)?.[name]] as const)
    .filter((entry): entry is [Name, boolean] => typeof entry[1] === 'boolean');
  return Object.fromEntries(known) as Partial<Record<Name, boolean>>;
}

function place(value: unknown): { order?: number } {
  const order = record(value)?.order;
  return Number.isSafeInteger(order) && Number(order) >= 0 ? { order: Number(order) } : {};
}

const sessionMark = (value: unknown): SessionMark => ({
  ...flags(value, ['pinned', 'archived', 'manualTitle']),
  ...place(value),
});

function projectMark(value: unknown): ProjectMark {
  const name = projectName(record(value)?.name);
  return {
    ...flags(value, ['pinned', 'archived', 'collapsed']),
    ...place(value),
    ...(name && { name }),
  };
}

/** Marks that say nothing are left out; of two for one key, the later one stays. */
function marks<Mark extends object>(
  value: unknown,
  keyOf: (key: string) => string | undefined,
  readMark: (value: unknown) => Mark,
): Record<string, Mark> {
  const kept = Object.entries(record(value) ?? {}).flatMap(([name, entry]) => {
    const key = keyOf(name);
    const mark = readMark(entry);
    return key && Object.keys(mark).length > 0 ? [[key, mark] as const] : [];
  });
  return Object.fromEntries(kept);
}

const SORTS = ['created', 'oldest', 'name', 'manual'] as const;

const sortOf = (value: unknown): SessionSort => SORTS.find((sort) => sort === value) ?? 'recent';

function projectPaths(value: unknown): string[] {
  const byKey = new Map<string, string>();
  for (const path of listOf(value)) {
    const key = pathKey(path);
    if (key && !byKey.has(key)) byKey.set(key, String(path).trim());
  }
  return [...byKey.values()];
}

/** Preferences in good order, whatever was stored. */
function repaired(stored: unknown): SidebarPreferences {
  const preferences = record(stored) ?? {};
  const view = record(preferences.sessionView) ?? {};
  const archived = [view.archived, view.showArchived].find((value) => typeof value === 'boolean');
  return {
    sessionMeta: marks(preferences.sessionMeta, (id) => id, sessionMark),
    projectMeta: marks(preferences.projectMeta, pathKey, projectMark),
    projectSort: sortOf(preferences.projectSort),
    sessionView: { sort: sortOf(view.sort), archived: archived === true },
    openProjectPaths: projectPaths(preferences.openProjectPaths),
  };
}

const pinned = (keys: readonly (string | undefined)[]) =>
  Object.fromEntries(keys.filter(Boolean).map((key) => [key, { pinned: true }]));

export function loadSidebarPreferences(): SidebarPreferences {
  const stored = record(readStored(PREFERENCES_KEY));
  if (stored) return repaired(stored);
  const sessionIds = listOf(readStored(PINNED_SESSIONS_KEY)).map(trimmed);
  const paths = listOf(readStored(PINNED_PROJECTS_KEY)).map(pathKey);
  return repaired({ sessionMeta: pinned(sessionIds), projectMeta: pinned(paths) });
}

export function saveSidebarPreferences(preferences: SidebarPreferences): void {
  writeStored(PREFERENCES_KEY, repaired(preferences));
}
