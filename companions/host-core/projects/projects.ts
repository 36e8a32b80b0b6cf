/*
 * Stores the folders the user works in and answers the calls that open, list and remove them or
 * edit their memory. Folders are found by key, and ensure is the one way here to add a project,
 * shared by opening, creating and saving memory. At most one project is marked as the workspace,
 * which the handlers keep up by clearing the mark before setting it. Removal reaches beyond the
 * table to the sessions, the scheduled tasks and the folder's group.
 */
import * as z from 'zod';
import type { ProjectMemory } from '#shared/host';
import type { Core } from '../core.ts';
import type { ScheduledTasks } from '../scheduled/tasks.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { filledText } from '../server/params.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { ProjectGroups } from './groups.ts';
import { emptyMemory, memoryEntries, memoryFrom } from './memory.ts';
import { folderKey, folderName, folderPath } from './paths.ts';

export interface ProjectRow {
  id: number;
  path: string;
  name: string;
}

/** The folders that the user works in. */
export interface Projects {
  /** The project of a folder, which is added when it is new. */
  ensure(path: string): ProjectRow;
}

export type ProjectHandlers = StoreHandlers<
  | 'workspace.get'
  | 'workspace.set'
  | 'workspace.clear'
  | 'projects.list'
  | 'projects.create'
  | 'projects.remove'
  | 'project.memory.get'
  | 'project.memory.set'
>;

/**
 * Shared by the queries so that each returns the fields of ProjectRow.
 */
const COLUMNS = 'id, path, name';

export function createProjects({ database, now }: Core): Projects {
  const find = database.prepare<[string], ProjectRow>(
    `SELECT ${COLUMNS} FROM projects WHERE key = ?`,
  );
  // RETURNING hands back the new row with the id that the database gave it, without a second
  // query.
  const insert = database.prepare<[string, string, string, number], ProjectRow>(
    `INSERT INTO projects (key, path, name, opened_at) VALUES (?, ?, ?, ?) RETURNING ${COLUMNS}`,
  );
  return {
    ensure(path) {
      const key = folderKey(path);
      // The insert runs only when the key is not found. A known project keeps its path, name and
      // opened_at as stored, so ensuring it does not move it up the list; only workspace.set does
      // that.
      const project =
        find.get(key) ?? insert.get(key, folderPath(path), folderName(path), now().getTime());
      if (!project) throw new Error(`project ${path} was not stored`);
      return project;
    },
  };
}

const folder = z.object({ path: filledText });

export interface ProjectHandlersOptions {
  projects: Projects;
  groups: ProjectGroups;
  sessions: Sessions;
  scheduled: Pick<ScheduledTasks, 'pauseIn'>;
}

export function createProjectHandlers(
  { database, now }: Core,
  { projects, groups, sessions, scheduled }: ProjectHandlersOptions,
): ProjectHandlers {
  const list = database.prepare<[], ProjectRow>(
    `SELECT ${COLUMNS} FROM projects ORDER BY opened_at DESC, id DESC`,
  );
  // Expects one marked row at most, as get would return just the first of several.
  const workspace = database.prepare<[], ProjectRow>(
    `SELECT ${COLUMNS} FROM projects WHERE is_workspace = 1`,
  );
  const leave = database.prepare('UPDATE projects SET is_workspace = 0 WHERE is_workspace = 1');
  const enter = database.prepare<[number, number]>(
    'UPDATE projects SET is_workspace = 1, opened_at = ? WHERE id = ?',
  );
  const remove = database.prepare<[number]>('DELETE FROM projects WHERE id = ?');
  // Fetches the memory too, which ProjectRow leaves out so that listing projects does not carry
  // it.
  const find = database.prepare<[string], ProjectRow & { memory: string | null }>(
    `SELECT ${COLUMNS}, memory FROM projects WHERE key = ?`,
  );
  const remember = database.prepare<[string, number]>(
    'UPDATE projects SET memory = ? WHERE id = ?',
  );
  const sessionsOf = database.prepare<[number], { number: number }>(
    'SELECT number FROM sessions WHERE project = ?',
  );

  return {
    'workspace.get': () => {
      const project = workspace.get();
      return project ? { workspace: { path: project.path, name: project.name } } : {};
    },
    'workspace.set': accept(folder, ({ path }) => {
      const project = projects.ensure(path);
      // Leaving must come before entering: the other way round, it would clear the mark just set.
      // Opening the current workspace again passes through both and renews its time.
      leave.run();
      enter.run(now().getTime(), project.id);
      // Moves the folder's group, if there is one, to the front of the group list as well.
      groups.opened(project.path);
      return { workspace: { path: project.path, name: project.name } };
    }),
    'workspace.clear': () => {
      leave.run();
      return { ok: true };
    },

    'projects.list': () => ({ projects: list.all() }),
    'projects.create': accept(folder, ({ path }) => ({ project: projects.ensure(path) })),
    'projects.remove': accept(folder, ({ path }) => {
      const project = find.get(folderKey(path));
      // A folder that is not stored is reported as not removed, without an error, so removing
      // twice does no harm.
      if (!project) return { removed: false, sessionsRemoved: 0 };
      const numbers = sessionsOf.all(project.id).map(({ number }) => number);
      // All sessions are checked before the first is removed, so an error from requireIdle leaves
      // the project and its sessions complete.
      for (const number of numbers) {
        const session = sessions.byNumber(number);
        if (session) sessions.requireIdle(session);
      }
      numbers.forEach(sessions.remove);
      // They would go on working in the folder, and bring the project back.
      scheduled.pauseIn(project.path);
      // If this was the primary folder of a group, the whole group ends with it; otherwise the
      // group goes on without it.
      groups.forget(project.path);
      remove.run(project.id);
      return { removed: true, sessionsRemoved: numbers.length };
    }),

    'project.memory.get': accept(folder, ({ path }) => {
      // An unknown folder and a project without saved memory both give the empty memory. Reading
      // does not add a project.
      const stored = find.get(folderKey(path))?.memory;
      return { memory: stored ? (JSON.parse(stored) as ProjectMemory) : emptyMemory() };
    }),
    'project.memory.set': accept(
      folder.extend({ entries: memoryEntries.optional(), content: z.string().optional() }),
      ({ path, entries, content = '' }) => {
        // Entries win when both are given. Text alone is trimmed and stored without entries, a
        // form that groups turn into a single entry when they merge it. With neither, the memory
        // is saved as empty.
        const memory = entries ? memoryFrom(entries) : { content: content.trim() };
        // Goes through ensure, so saving memory for a new folder also adds its project.
        remember.run(JSON.stringify(memory), projects.ensure(path).id);
        return { memory };
      },
    ),
  };
}
