import { type ActivationScope, resolveScope } from '#shared/projects';
import { type Json, record } from '#shared/values';
import type { Core } from '../../core.ts';
import type { ProjectGroups } from '../../projects/groups.ts';
import { folderKey } from '../../projects/paths.ts';
import type { Projects } from '../../projects/projects.ts';
import { SyncError } from '../failure.ts';
import { randomName } from '../vault/names.ts';
import type { StoredThings } from './things.ts';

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
 * no path ever leaves.
 */
export interface ProjectIds {
  list(): readonly BoundProject[];
  find(id: string): BoundProject | undefined;
  /** A scope with ids instead of folders. */
  scopeOut(scope: unknown): Json;
  /** The folders that a shared scope means here, with those of `now` that nobody else knows. */
  scopeIn(shared: Json | undefined, now: unknown): ActivationScope;
  idOf(path: string): string | undefined;
  /** Of two names that a project has among devices, the same one stays for all. */
  bind(
    id: string,
    paths: readonly string[],
    isShared: (id: string) => boolean,
  ): { kept: string; other?: string };
  rename(id: string, to: string): void;
  release(id: string): void;
}

interface ProjectRow {
  number: number;
  name: string;
  path: string;
  key: string;
}

export function createProjectIds(
  { database }: Core,
  { projects, groups }: { projects: Projects; groups: ProjectGroups },
): ProjectIds {
  const rows = database.prepare<[], ProjectRow>(
    'SELECT id AS number, name, path, key FROM projects ORDER BY id',
  );
  const bindings = database.prepare<
    [],
    { id: string; project: number | null; group: string | null }
  >('SELECT id, project, project_group AS "group" FROM sync_projects');
  const add = database.prepare<[string, number | null, string | null]>(
    'INSERT INTO sync_projects (id, project, project_group) VALUES (?, ?, ?)',
  );
  const rename = database.prepare<[string, string]>('UPDATE sync_projects SET id = ? WHERE id = ?');
  const release = database.prepare<[string]>('DELETE FROM sync_projects WHERE id = ?');

  function readAll(): BoundProject[] {
    const known = bindings.all();
    const ofProject = new Map(known.map(({ id, project }) => [project, id]));
    const ofGroup = new Map(known.map(({ id, group }) => [group, id]));
    const all = groups.handlers['project.groups.list']({}).groups;
    const grouped = new Set(all.flatMap(({ roots }) => roots.map(({ path }) => folderKey(path))));
    const single = rows.all().filter(({ key }) => !grouped.has(key));
    return [
      ...single.map(({ number, name, path }) => {
        const id = ofProject.get(number) ?? randomName(16);
        if (!ofProject.has(number)) add.run(id, number, null);
        return { id, project: number, group: null, name, paths: [path] };
      }),
      ...all.map(({ id: group, name, roots }) => {
        const id = ofGroup.get(group) ?? randomName(16);
        if (!ofGroup.has(group)) add.run(id, null, group);
        return { id, project: null, group, name, paths: roots.map(({ path }) => path) };
      }),
    ];
  }

  const changes = database.prepare<[], number>('SELECT total_changes()').pluck();
  let listed: { all: BoundProject[]; changes: number | undefined } | undefined;
  /**
   * Everything that may be shared, with an id from now on. It is asked for with each folder of each
   * scope, and read again once anything in the store has changed.
   */
  function list(): readonly BoundProject[] {
    if (listed && listed.changes === changes.get()) return listed.all;
    const all = readAll();
    // What is read within a transaction may be taken back with it, which counts as no change.
    listed = database.inTransaction ? undefined : { all, changes: changes.get() };
    return all;
  }
  const find = (id: string) => list().find((bound) => bound.id === id);
  const idOf = (path: string) => {
    const key = folderKey(path);
    return list().find(({ paths }) => folderKey(paths[0] ?? '') === key)?.id;
  };

  return {
    list,
    find,
    idOf,
    scopeOut(scope) {
      const { mode, projects: paths } = resolveScope(scope);
      return { mode, projects: paths.flatMap((path) => idOf(path) ?? []).sort() };
    },
    scopeIn(shared, now) {
      const { mode, projects: ids } = record(shared) ?? {};
      const known = (Array.isArray(ids) ? ids : []).flatMap(
        (id) => find(String(id))?.paths[0] ?? [],
      );
      const own = resolveScope(now).projects.filter((path) => !idOf(path));
      return resolveScope({ mode, projects: [...known, ...own] });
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
      const other = idOf(first);
      if (!other) throw new SyncError('INVALID', 'the folder belongs to another project');
      if (!isShared(other)) {
        rename.run(id, other);
        return { kept: id };
      }
      // Both devices had shared the same project: one of the two names stays, the same for all.
      const [kept = id, given = id] = [id, other].sort();
      if (other !== kept) rename.run(kept, other);
      return { kept, other: given };
    },
    rename(id, to) {
      if (find(to)) release.run(id);
      else rename.run(to, id);
    },
    release: (id) => release.run(id),
  };
}

const PREFIX = 'project:';

/** The projects themselves: what they are called, and that they are there. */
export function projectThings(ids: ProjectIds, groups: ProjectGroups): StoredThings {
  const idOf = (key: string) => key.slice(PREFIX.length);
  const members = ({ name, paths }: BoundProject) => ({ name, folders: paths.length });
  return {
    isStored: true,
    // A project that is closed here stays open for others.
    whenGone: 'released',
    mayYield: () => true,
    label: (_key, { name }) => String(name),
    missing: (key, { same }) => (same || ids.find(idOf(key)) ? undefined : { project: idOf(key) }),
    read: () => new Map(ids.list().map((bound) => [PREFIX + bound.id, members(bound)])),
    find(key) {
      const bound = ids.find(idOf(key));
      return bound && members(bound);
    },
    write(key, wanted) {
      const bound = ids.find(idOf(key));
      if (!bound) return;
      if (!wanted) ids.release(bound.id);
      else if (wanted.same) ids.rename(bound.id, String(wanted.same));
      else if (bound.group && typeof wanted.name === 'string') {
        groups.handlers['project.group.rename']({ groupId: bound.group, name: wanted.name });
      }
    },
  };
}
