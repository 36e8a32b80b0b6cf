import type { ProjectMemory } from '#shared/host';
import { type Json, record } from '#shared/values';
import type { Core } from '../../core.ts';
import { readStoredJson } from '../../database/stored-json.ts';
import { memoryEntries, memoryFrom } from '../../projects/memory.ts';
import type { Members } from '../record.ts';
import type { BoundProject, ProjectIds } from './projects.ts';
import { beginningOf, type StoredThings } from './things.ts';

const PREFIX = 'memory:';
const ENTRY = 'entry:';

/** The agent's memory of projects. */
export function memoryThings({ database }: Core, ids: ProjectIds): StoredThings {
  const ofProject = database
    .prepare<[number | null], string>('SELECT memory FROM projects WHERE id = ?')
    .pluck();
  const ofGroup = database
    .prepare<[string], string>('SELECT memory FROM project_groups WHERE id = ?')
    .pluck();
  const setProject = database.prepare<[string | null, number | null]>(
    'UPDATE projects SET memory = ? WHERE id = ?',
  );
  const setGroup = database.prepare<[string | null, string]>(
    'UPDATE project_groups SET memory = ? WHERE id = ?',
  );
  const idOf = (key: string) => key.slice(PREFIX.length);

  function membersOf({ id, project, group }: BoundProject): Members | undefined {
    const text = group ? ofGroup.get(group) : ofProject.get(project);
    const stored = text
      ? (readStoredJson(`memory of ${id}`, text) as ProjectMemory | undefined)
      : undefined;
    if (!stored?.content) return undefined;
    if (!stored.entries) return { content: stored.content };
    return Object.fromEntries(
      stored.entries.map(({ id: entry, title, content }, place) => [
        ENTRY + entry,
        { title, content, place },
      ]),
    );
  }

  return {
    isStored: true,
    label: (key, values) =>
      ids.find(idOf(key))?.name ??
      beginningOf(
        Object.values(values)
          .map((value) => record(value)?.title ?? value)
          .join(', '),
      ),
    missing: (key) => (ids.find(idOf(key)) ? undefined : { project: idOf(key) }),
    read: () =>
      new Map(
        ids.list().flatMap((bound) => {
          const members = membersOf(bound);
          return members ? [[PREFIX + bound.id, members]] : [];
        }),
      ),
    find(key) {
      const bound = ids.find(idOf(key));
      return bound && membersOf(bound);
    },
    write(key, wanted) {
      const bound = ids.find(idOf(key));
      if (!bound) return;
      const { content, ...entries } = wanted ?? {};
      const placeOf = (value: Json) => Number(record(value)?.place ?? 0);
      const given = Object.entries(entries)
        .sort(([, a], [, b]) => placeOf(a) - placeOf(b))
        .map(([name, value]) => ({ ...record(value), id: name.slice(ENTRY.length) }));
      const isList = given.length > 0 || typeof content !== 'string';
      const memory = isList ? memoryFrom(memoryEntries.parse(given)) : { content };
      const text = wanted ? JSON.stringify(memory) : null;
      if (bound.group) setGroup.run(text, bound.group);
      else setProject.run(text, bound.project);
    },
  };
}
