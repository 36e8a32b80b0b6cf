import {
  folderKey,
  type ProjectMeta,
  projectFromPath,
  projectMetaFor,
  type RecentProject,
  type SessionRow,
  sameFolder,
} from '#renderer/store';
import type { ProjectGroup, WorkspaceRecord } from '#shared/host';
import { mentions } from '#shared/search';

/** A project that is known from anywhere: open, closed, archived, or named by old sessions only. */
export interface ProjectIndexEntry {
  path: string;
  name: string;
  branch?: string | undefined;
  /** Milliseconds since the epoch; 0 when nothing tells. */
  openedAt: number;
  pinned: boolean;
  archived: boolean;
  /** Host-core's record of the project. Without one, a project is only its folder. */
  groupId?: string;
  roots: readonly string[];
  /** Archived ones too, the latest first. */
  sessions: readonly SessionRow[];
  /** The sessions that a search has found, when it did not find the project itself. */
  found?: readonly SessionRow[];
}

/** The sessions that go with a project when it is deleted: those of its other folders stay. */
export const deletedWith = ({ path, sessions }: ProjectIndexEntry): SessionRow[] =>
  sessions.filter(({ projectPath }) => sameFolder(projectPath, path));

export interface ProjectSources {
  groups: readonly ProjectGroup[];
  recents: readonly RecentProject[];
  sessions: readonly SessionRow[];
  workspace: WorkspaceRecord | null;
  projectMeta: ProjectMeta;
}

const keyOf = folderKey;
const timestampOf = (date: string) => Date.parse(date) || 0;

/**
 * Pinned ones first, then the latest. What is known of one project from several places is one
 * entry.
 */
export function buildProjectIndex(sources: ProjectSources, now = Date.now()): ProjectIndexEntry[] {
  const { groups, recents, sessions, workspace, projectMeta } = sources;
  const groupsByRoot = new Map<string, ProjectGroup>();
  for (const group of groups.toReversed()) {
    for (const path of [group.primaryPath, ...group.roots.map((root) => root.path)]) {
      const key = keyOf(path);
      if (key) groupsByRoot.set(key, group);
    }
  }
  const entries = new Map<string, ProjectIndexEntry>();
  /** The project of a folder, which may be one of several folders. */
  const note = (seen: Pick<RecentProject, 'path' | 'name' | 'branch' | 'pinned'>, at: number) => {
    const group = groupsByRoot.get(keyOf(seen.path) ?? '');
    const path = group?.primaryPath ?? seen.path;
    const key = keyOf(path);
    if (!key) return;
    const known = entries.get(key);
    const entry: ProjectIndexEntry = known ?? {
      path,
      name: group?.name ?? seen.name,
      openedAt: 0,
      pinned: group?.pinned ?? seen.pinned ?? false,
      archived: false,
      ...(group && { groupId: group.id }),
      roots: group ? group.roots.map((root) => root.path) : [path],
      sessions: [],
    };
    entries.set(key, {
      ...entry,
      // The branch of another folder of the project says nothing about this one.
      branch: entry.branch ?? (keyOf(seen.path) === key ? seen.branch : undefined),
      openedAt: Math.max(entry.openedAt, at),
    });
  };

  if (workspace) note(workspace, now);
  for (const group of groups) note({ ...group, path: group.primaryPath }, group.lastOpenedAt);
  for (const recent of recents) note(recent, recent.openedAt);
  const members = new Map<string, SessionRow[]>();
  for (const session of sessions) {
    const key = keyOf(session.projectPath);
    if (!key || !session.projectPath) continue;
    const known = members.get(key);
    if (known) known.push(session);
    else members.set(key, [session]);
    note(projectFromPath(session.projectPath), timestampOf(session.updatedAt));
  }

  const complete = [...entries.values()].map((entry): ProjectIndexEntry => {
    const mark = projectMetaFor(entry.path, projectMeta);
    const related = entry.roots.flatMap((root) => members.get(keyOf(root) ?? '') ?? []);
    return {
      ...entry,
      name: mark?.name ?? entry.name,
      pinned: mark?.pinned ?? entry.pinned,
      archived: mark?.archived === true,
      sessions: related.sort(
        (a, b) =>
          timestampOf(b.updatedAt) - timestampOf(a.updatedAt) ||
          timestampOf(b.createdAt) - timestampOf(a.createdAt) ||
          a.title.localeCompare(b.title) ||
          a.id.localeCompare(b.id),
      ),
    };
  });
  return complete.sort(
    (a, b) =>
      Number(b.pinned) - Number(a.pinned) ||
      b.openedAt - a.openedAt ||
      a.path.localeCompare(b.path),
  );
}

/** The projects that hold the words, and those with sessions that do. */
export function filterProjectIndex(entries: readonly ProjectIndexEntry[], query: string) {
  return entries.flatMap((entry) => {
    if (mentions([entry.name, entry.path, entry.branch], query)) return [entry];
    const found = entry.sessions.filter(({ title, id }) => mentions([title, id], query));
    return found.length > 0 ? [{ ...entry, found }] : [];
  });
}

export type ProjectSort = 'recent' | 'name';

/** Puts each project into one group, and leaves out empty groups. */
export function groupProjects(
  entries: readonly ProjectIndexEntry[],
  sort: ProjectSort,
  locale: string,
) {
  const byPath = (a: ProjectIndexEntry, b: ProjectIndexEntry) => a.path.localeCompare(b.path);
  const ordered = entries.toSorted((a, b) =>
    sort === 'name'
      ? a.name.localeCompare(b.name, locale) || byPath(a, b)
      : b.openedAt - a.openedAt || byPath(a, b),
  );
  const sections = [
    { id: 'pinned', rows: ordered.filter(({ pinned, archived }) => pinned && !archived) },
    { id: 'projects', rows: ordered.filter(({ pinned, archived }) => !pinned && !archived) },
    { id: 'archived', rows: ordered.filter(({ archived }) => archived) },
  ] as const;
  return sections.filter(({ rows }) => rows.length > 0);
}

/** The user's own folder as people write it. */
export const shortenHomePath = (path: string): string =>
  path.replace(/^\/(?:Users|home)\/[^/]+(?=\/|$)/, '~');
