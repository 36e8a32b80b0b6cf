/*
 * Keeps groups of folders that are worked in as one project, with a shared name, instructions and
 * memory. Folders are looked up by their key, and their position gives the order, with the primary
 * one at 0. Creating or updating a group replaces its folder rows and then merges the memory of
 * the folders that joined. Whatever may alter the name shown for a folder ends by telling the
 * listeners the affected keys, after the database has been written, so that they can read the new
 * state.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { ProjectGroup, ProjectMemory, ProjectMemoryEntry } from '#shared/host';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { filledText, id } from '../server/params.ts';
import { emptyMemory, memoryEntries, memoryFrom } from './memory.ts';
import { folderKey, folderName, folderPath } from './paths.ts';

/** Projects that span several folders; the first one is the primary folder. */
export interface ProjectGroups {
  /** Notes that the folder's group, if it has one, was worked in just now. */
  opened(path: string): void;
  /** Takes a folder out of its group; without its primary folder the group ends. */
  forget(path: string): void;
  /** The folders of the group that holds this one; none without a group. */
  rootsOf(path: string): string[];
  /** Told of the folders, by their keys, whose project has another name from now on. */
  onNamed(listener: (keys: readonly string[]) => void): void;
  handlers: StoreHandlers<
    | 'project.groups.list'
    | 'project.group.create'
    | 'project.group.update'
    | 'project.group.rename'
    | 'project.group.context'
    | 'project.group.memory.get'
    | 'project.group.memory.set'
    | 'project.group.instructions.get'
    | 'project.group.instructions.set'
  >;
}

/**
 * A row of project_groups. Its folders are not here but in project_group_roots; memory is JSON
 * text, or null as long as none was saved.
 */
interface GroupRow {
  id: string;
  name: string;
  instructions: string;
  memory: string | null;
  openedAt: number;
}

const groupId = z.object({ groupId: id });
/**
 * At least one folder, so that a group has a primary one.
 */
const folders = z.array(filledText).min(1);

export function createProjectGroups({ database, now }: Core): ProjectGroups {
  const select = 'SELECT id, name, instructions, memory, opened_at AS openedAt FROM project_groups';
  const all = database.prepare<[], GroupRow>(`${select} ORDER BY opened_at DESC, id`);
  const byId = database.prepare<[string], GroupRow>(`${select} WHERE id = ?`);
  const roots = database.prepare<[string], { path: string; position: number }>(
    'SELECT path, position FROM project_group_roots WHERE group_id = ? ORDER BY position',
  );
  // Looks a folder up by key alone and expects one group at most; setRoots refuses a folder that
  // another group holds.
  const owner = database.prepare<[string], { groupId: string; position: number }>(
    'SELECT group_id AS groupId, position FROM project_group_roots WHERE key = ?',
  );
  const insert = database.prepare<[string, string, number]>(
    'INSERT INTO project_groups (id, name, opened_at) VALUES (?, ?, ?)',
  );
  // Gives undefined for a folder without a project and null for a project without memory;
  // takeOverMemory skips both.
  const memoryOfFolder = database
    .prepare<[string], string | null>('SELECT memory FROM projects WHERE key = ?')
    .pluck();
  const rename = database.prepare<[string, string]>(
    'UPDATE project_groups SET name = ? WHERE id = ?',
  );
  const open = database.prepare<[number, string]>(
    'UPDATE project_groups SET opened_at = ? WHERE id = ?',
  );
  const instruct = database.prepare<[string, string]>(
    'UPDATE project_groups SET instructions = ? WHERE id = ?',
  );
  const remember = database.prepare<[string, string]>(
    'UPDATE project_groups SET memory = ? WHERE id = ?',
  );
  const remove = database.prepare<[string]>('DELETE FROM project_groups WHERE id = ?');
  const addRoot = database.prepare<[string, string, string, number]>(
    'INSERT INTO project_group_roots (key, group_id, path, position) VALUES (?, ?, ?, ?)',
  );
  const removeRoot = database.prepare<[string]>('DELETE FROM project_group_roots WHERE key = ?');
  const removeRoots = database.prepare<[string]>(
    'DELETE FROM project_group_roots WHERE group_id = ?',
  );

  // Listeners are called in the order they were added, within the call that made the change, so an
  // error in one reaches that caller and keeps the later ones from being told.
  const namedListeners: ((keys: readonly string[]) => void)[] = [];
  const tellNamed = (keys: readonly string[]) => {
    for (const listener of namedListeners) listener(keys);
  };
  const keysOf = (groupId: string) => roots.all(groupId).map(({ path }) => folderKey(path));

  const get = (id: string): GroupRow => {
    const group = byId.get(id);
    if (group) return group;
    throw new CodedError('NOT_FOUND', `project group ${id} is unknown`);
  };
  const memoryOf = ({ memory }: GroupRow): ProjectMemory =>
    memory ? JSON.parse(memory) : emptyMemory();
  // The folders are read anew for each group, in the order of their positions, so the first is the
  // primary one.
  const record = ({ id, name, openedAt }: GroupRow): ProjectGroup => {
    const folders = roots.all(id);
    return {
      id,
      name,
      primaryPath: folders[0]?.path ?? '',
      roots: folders.map((root) => ({ ...root, name: folderName(root.path) })),
      lastOpenedAt: openedAt,
      pinned: false,
    };
  };

  // Replaces all folders of a group, in the order given. The old rows go first, otherwise the
  // group's own folders would be found by the owner check below and count as taken. Folders with
  // the same key are merged: the first occurrence sets the position and the last sets the spelling
  // of the path, so A, B, A is stored as A at 0 and B at 1.
  function setRoots(groupId: string, paths: string[]) {
    removeRoots.run(groupId);
    const distinct = new Map(paths.map((path) => [folderKey(path), folderPath(path)]));
    for (const [position, [key, path]] of [...distinct].entries()) {
      if (owner.get(key)) {
        // The page recognises the beginning of this text.
        throw new CodedError('CONFLICT', `folder already belongs to a project group: ${path}`);
      }
      addRoot.run(key, groupId, path, position);
    }
  }

  /**
   * Adds what is remembered of folders to the memory of their group, which counts in place of theirs.
   * An entry that has been there already stays as it is now.
   */
  function takeOverMemory(groupId: string, paths: readonly string[]): void {
    const found = paths.flatMap((path) => {
      const stored = memoryOfFolder.get(folderKey(path));
      return stored ? { id: folderKey(path), memory: JSON.parse(stored) as ProjectMemory } : [];
    });
    // The group's own memory stands first, which gives its entries precedence below. Memories
    // without content are dropped.
    const all = [{ id: groupId, memory: memoryOf(get(groupId)) }, ...found].filter(
      ({ memory }) => memory.content,
    );
    const entries = new Map<string, ProjectMemoryEntry>();
    for (const { id, memory } of all) {
      // Some were saved as one text.
      for (const entry of memory.entries ?? [{ id, title: '', content: memory.content }]) {
        // The first entry with an id wins. If the group has entry 1 and a folder brings 1 and 2,
        // the group's 1 stays and only 2 is added. A memory without entries becomes one entry
        // under the group's id or the folder's key, so texts from different sources do not
        // collide.
        if (!entries.has(entry.id)) entries.set(entry.id, entry);
      }
    }
    // A single memory is kept exactly as it was, even if it is one text without entries. Several
    // are rebuilt from the merged entries, and none gives an empty memory.
    const memory = all.length === 1 ? all[0]?.memory : memoryFrom([...entries.values()]);
    remember.run(JSON.stringify(memory), groupId);
  }

  return {
    // A folder outside any group changes nothing here.
    opened(path) {
      const found = owner.get(folderKey(path));
      if (found) open.run(now().getTime(), found.groupId);
    },
    forget(path) {
      const key = folderKey(path);
      const found = owner.get(key);
      if (!found) return;
      // Read before the removal, because the forgotten folder, or all of them when the group ends,
      // could not be found afterwards. All of these keys are reported.
      const left = keysOf(found.groupId);
      // Removing a later folder leaves a gap in the positions: 0, 1, 2 becomes 0, 2. The order
      // still holds, and position 0 still marks the primary folder.
      if (found.position === 0) remove.run(found.groupId);
      else removeRoot.run(key);
      tellNamed(left);
    },
    rootsOf(path) {
      const found = owner.get(folderKey(path));
      return found ? roots.all(found.groupId).map((root) => root.path) : [];
    },
    onNamed: (listener) => void namedListeners.push(listener),
    handlers: {
      'project.groups.list': () => ({ groups: all.all().map(record) }),
      'project.group.create': accept(
        z.object({ name: filledText, folders }),
        ({ name, folders }) => {
          const id = randomUUID();
          // The group's row must exist before takeOverMemory, which loads the group through get
          // and fails without it.
          insert.run(id, name, now().getTime());
          setRoots(id, folders);
          takeOverMemory(id, folders);
          tellNamed(keysOf(id));
          return { group: record(get(id)) };
        },
      ),
      'project.group.update': accept(
        groupId.extend({ name: filledText, folders }),
        ({ groupId, name, folders }) => {
          // Called only for its error: an UPDATE of an unknown id would change nothing and say
          // nothing.
          get(groupId);
          rename.run(name, groupId);
          // Must be read before setRoots replaces the rows. It shows which folders are new and
          // which have left.
          const before = new Set(keysOf(groupId));
          setRoots(groupId, folders);
          // Only folders that were not in the group bring their memory. Merging the old ones again
          // would return entries that have since been deleted from the group's memory.
          takeOverMemory(
            groupId,
            folders.filter((path) => !before.has(folderKey(path))),
          );
          // Folders that left are told as well as those that are in now. Going from a, b to b, c
          // reports a, b, b, c, so listeners must bear repeated keys.
          tellNamed([...before, ...keysOf(groupId)]);
          return { group: record(get(groupId)) };
        },
      ),
      'project.group.rename': accept(groupId.extend({ name: filledText }), ({ groupId, name }) => {
        // An unknown id updates no row and reports no keys; the get at the end then raises
        // NOT_FOUND.
        rename.run(name, groupId);
        tellNamed(keysOf(groupId));
        return { group: record(get(groupId)) };
      }),
      'project.group.context': accept(z.object({ path: filledText }), ({ path }) => {
        // A folder without a group gets an empty answer, not an error. Instructions and memory are
        // left out when there is nothing in them.
        const found = owner.get(folderKey(path));
        if (!found) return {};
        const group = get(found.groupId);
        const memory = memoryOf(group);
        return {
          context: {
            roots: roots.all(group.id).map((root) => ({ path: root.path })),
            ...(group.instructions && { instructions: group.instructions }),
            ...(memory.content && { memory }),
          },
        };
      }),
      'project.group.memory.get': accept(groupId, ({ groupId }) => ({
        memory: memoryOf(get(groupId)),
      })),
      'project.group.memory.set': accept(
        groupId.extend({ entries: memoryEntries }),
        ({ groupId, entries }) => {
          // Replaces the whole memory rather than merging. The answer is what was stored, so
          // entries without content are already missing from it.
          const memory = memoryFrom(entries);
          get(groupId);
          remember.run(JSON.stringify(memory), groupId);
          return { memory };
        },
      ),
      'project.group.instructions.get': accept(groupId, ({ groupId }) => ({
        content: get(groupId).instructions,
      })),
      'project.group.instructions.set': accept(
        groupId.extend({ content: z.string() }),
        ({ groupId, content }) => {
          // Makes an unknown group fail; the update alone would pass without effect.
          get(groupId);
          instruct.run(content, groupId);
          return { content };
        },
      ),
    },
  };
}
