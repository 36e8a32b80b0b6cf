import { type ActivationScope, resolveScope } from '#shared/projects';
import { type Json, record } from '#shared/values';
import type { Core } from '../../core.ts';
import type { ProjectGroups } from '../../projects/groups.ts';
import { folderKey } from '../../projects/paths.ts';
import type { Projects } from '../../projects/projects.ts';
import { SyncError } from '../failure.ts';
import type { Members } from '../record.ts';
import { randomName } from '../vault/names.ts';
import { found, MISSING, type Standing, type StoredThings } from './things.ts';

/** A project here: one folder, or a group of several. */
export interface BoundProject {
  id: string;
  project: number | null;
  group: string | null;
  name: string;
  paths: string[];
}

/**
 * Which of the shared projects lie where on this device. Others know projects by their ids alone:
 * no path ever leaves. A project goes by its first folder, which keeps its id while it is closed.
 */
export interface ProjectIds {
  /** Those that are open. */
  list(): readonly BoundProject[];
  find(id: string): BoundProject | undefined;
  /** The folder of a project, open or closed. */
  folderOf(id: string): string | undefined;
  idOf(path: string): string | undefined;
  /** A scope with ids instead of folders, and those projects of `known` that have no folder here. */
  scopeOut(scope: unknown, known?: Json): Json;
  /** The folders that a shared scope means here, with those of `now` that nobody else knows. */
  scopeIn(shared: Json | undefined, now: unknown): ActivationScope;
  /** Of two names that a project has among devices, the same one stays for all. */
  bind(
    id: string,
    paths: readonly string[],
    isShared: (id: string) => boolean,
  ): { kept: string; other?: string };
  /**
   * Gives a project the name that others know it by. Nothing for one that is another open project
   * here: somebody may have two copies of it.
   */
  rename(id: string, to: string): void;
}

interface ProjectRow {
  number: number;
  name: string;
  path: string;
  key: string;
}

interface Folder {
  key: string;
  id: string;
  path: string;
  /** The project of several folders whose first one it was when it was last open. */
  group: string | null;
}

export function createProjectIds(
  { database }: Core,
  { projects, groups }: { projects: Projects; groups: ProjectGroups },
): ProjectIds {
  const rows = database.prepare<[], ProjectRow>(
    'SELECT id AS number, name, path, key FROM projects ORDER BY id',
  );
  const known = database.prepare<[], Folder>(
    'SELECT key, id, path, project_group AS "group" FROM sync_folders',
  );
  const put = database.prepare<Folder>(
    'REPLACE INTO sync_folders VALUES (@key, @id, @path, @group)',
  );
  const forget = database.prepare<[string]>('DELETE FROM sync_folders WHERE id = ?');

  function readAll() {
    const folders = new Map(known.all().map((folder) => [folder.key, folder]));
    const idAt = (path: string, group: string | null) => {
      const key = folderKey(path);
      // With another first folder, it is still the same project.
      const own = group && [...folders.values()].find((folder) => folder.group === group);
      const before = own || folders.get(key);
      if (before?.key === key && before.group === group) return before.id;
      const folder = { key, path, group, id: before?.id ?? randomName(16) };
      put.run(folder);
      if (before) folders.delete(before.key);
      folders.set(key, folder);
      return folder.id;
    };
    const all = groups.handlers['project.groups.list']({}).groups;
    const grouped = new Set(all.flatMap(({ roots }) => roots.map(({ path }) => folderKey(path))));
    const several = all.map(({ id: group, name, roots, primaryPath }) => ({
      id: idAt(primaryPath, group),
      project: null,
      group,
      name,
      paths: roots.map(({ path }) => path),
    }));
    const single = rows.all().filter(({ key }) => !grouped.has(key));
    const open: BoundProject[] = single.map(({ number, name, path }) => ({
      id: idAt(path, null),
      project: number,
      group: null,
      name,
      paths: [path],
    }));
    return { open: [...open, ...several], folders };
  }

  const changes = database.prepare<[], number>('SELECT total_changes()').pluck();
  let listed: (ReturnType<typeof readAll> & { changes: number | undefined }) | undefined;
  /**
   * Everything that may be shared, with an id from now on. It is asked for with each folder of each
   * scope, and read again once anything in the store has changed.
   */
  function now(): ReturnType<typeof readAll> {
    if (listed && listed.changes === changes.get()) return listed;
    const all = readAll();
    // What is read within a transaction may be taken back with it, which counts as no change.
    listed = database.inTransaction ? undefined : { ...all, changes: changes.get() };
    return all;
  }
  const list = () => now().open;
  const find = (id: string) => list().find((bound) => bound.id === id);
  const idOf = (path: string) => now().folders.get(folderKey(path))?.id;
  const folderOf = (id: string) =>
    [...now().folders.values()].find((folder) => folder.id === id)?.path;
  const idsIn = (scope: Json | undefined) => {
    const { projects: ids } = record(scope) ?? {};
    return (Array.isArray(ids) ? ids : []).map(String);
  };

  return {
    list,
    find,
    folderOf,
    idOf,
    scopeOut(scope, shared) {
      const { mode, projects: paths } = resolveScope(scope);
      const ids = new Set([
        ...paths.flatMap((path) => idOf(path) ?? []),
        ...idsIn(shared).filter((id) => !folderOf(id)),
      ]);
      return { mode, projects: [...ids].sort() };
    },
    scopeIn(shared, before) {
      const { mode } = record(shared) ?? {};
      const folders = idsIn(shared).flatMap((id) => folderOf(id) ?? []);
      const own = resolveScope(before).projects.filter((path) => !idOf(path));
      return resolveScope({ mode, projects: [...folders, ...own] });
    },
    bind(id, paths, isShared) {
      const [first = ''] = paths;
      if (paths.length === 0) throw new SyncError('INVALID', 'choose a folder');
      if (find(id)) throw new SyncError('INVALID', 'the project has its folder already');
      for (const path of paths) projects.ensure(path);
      const isGrouped = groups.rootsOf(first).length > 0;
      if (paths.length > 1 && !isGrouped) {
        const name = list().find((bound) => bound.paths[0] === first)?.name ?? first;
        groups.handlers['project.group.create']({ name, folders: [...paths] });
      }
      const other = list().find(({ paths: own }) => folderKey(own[0] ?? '') === folderKey(first));
      if (!other) throw new SyncError('INVALID', 'the folder belongs to another project');
      // Both devices may have shared the same project: one of the two names stays, the same for all.
      const isOther = isShared(other.id);
      const [kept = id, given = id] = isOther ? [id, other.id].sort() : [id];
      forget.run(id);
      put.run({ key: folderKey(first), id: kept, path: first, group: null });
      return isOther ? { kept, other: given } : { kept };
    },
    rename(id, to) {
      const folder = [...now().folders.values()].find((one) => one.id === id);
      if (!folder || find(to)) return;
      // A project that was closed may have moved to this folder.
      for (const name of [id, to]) forget.run(name);
      put.run({ ...folder, id: to });
    },
  };
}

const PREFIX = 'project:';

/** The projects themselves: what they are called, and that they are there. */
export function projectThings(
  ids: ProjectIds,
  groups: ProjectGroups,
  /** Told the id of a project that has another folder here now. */
  onMoved: (id: string) => void,
): StoredThings {
  const idOf = (key: string) => key.slice(PREFIX.length);
  const standingOf = (bound: BoundProject | undefined, known: Members | undefined): Standing => {
    if (!bound) return MISSING;
    const { name, paths } = bound;
    // Only others say that it is the same as another one.
    const { same } = known ?? {};
    return found({ name, folders: paths.length, ...(same !== undefined && { same }) });
  };
  return {
    isStored: true,
    mayYield: () => true,
    label: (_key, { name }) => String(name),
    lacks: (key, { same }) => (same || ids.find(idOf(key)) ? undefined : { project: idOf(key) }),
    read: (known) =>
      ids.list().map((bound) => {
        const key = PREFIX + bound.id;
        return [key, standingOf(bound, known(key))];
      }),
    look: (key, known) => standingOf(ids.find(idOf(key)), known(key)),
    write(key, wanted) {
      const bound = ids.find(idOf(key));
      // A project that others have deleted stays open here.
      if (!bound || !wanted) return;
      if (wanted.same) {
        const same = String(wanted.same);
        ids.rename(bound.id, same);
        onMoved(same);
      } else if (bound.group && typeof wanted.name === 'string') {
        groups.handlers['project.group.rename']({ groupId: bound.group, name: wanted.name });
      }
    },
  };
}
