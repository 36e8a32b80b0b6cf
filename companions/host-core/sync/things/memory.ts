/*
 * Translates the `memory` column of projects and project groups into members and back. Each entry
 * becomes a member under its own id, and the order of the entries travels as one more member,
 * since members by themselves say nothing of it. Both ways of reading go through the inner `look`,
 * which also needs the members known before, because the column does not hold all that an entry
 * carries. `write` sorts the entries again and stores the result as JSON in the same column.
 */
import type { ProjectMemory } from '#shared/host';
import { type Json, record } from '#shared/values';
import type { Core } from '../../core.ts';
import { readStoredJson } from '../../database/stored-json.ts';
import { memoryEntries, memoryFrom } from '../../projects/memory.ts';
import type { Members } from '../record.ts';
import type { BoundProject, ProjectIds } from './projects.ts';
import {
  beginningOf,
  DROPPED,
  found,
  MISSING,
  type Standing,
  type StoredThings,
  UNREADABLE,
} from './things.ts';

const PREFIX = 'memory:';
const ENTRY = 'entry:';
/**
 * Looks like an entry that says nothing, as older versions leave out. They told the order by a place in
 * each entry, which stays as it was.
 */
const ORDER = `${ENTRY}~order`;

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

  function look({ id, project, group }: BoundProject, known: Members | undefined): Standing {
    // A group has its memory in its own table, and its `project` is null, so the group decides
    // which statement runs.
    const text = group ? ofGroup.get(group) : ofProject.get(project);
    // Whoever deletes all entries leaves an empty list. Without one, the project was closed meanwhile.
    if (!text) return DROPPED;
    const stored = readStoredJson(`memory of ${id}`, text) as ProjectMemory | undefined;
    if (!stored) return UNREADABLE;
    const { content: whole, entries } = stored;
    // Memory without a list of entries travels as the single member `content`.
    if (!whole || !entries) return found(whole ? { content: whole } : undefined);
    const members = entries.map(({ id: entry, title, content }): [string, Json] => {
      // The column is not asked for `place`: it is copied from the known entry, since without it
      // an untouched entry would differ from what was known. One that nobody has placed gets 0.
      const place = record(known?.[ENTRY + entry])?.place as Json | undefined;
      return [ENTRY + entry, { title, content, place: place ?? 0 }];
    });
    const order = entries.map((entry) => entry.id);
    return found({
      ...Object.fromEntries(members),
      ...(order.length > 1 && { [ORDER]: { title: '', content: '', order } }),
    });
  }

  return {
    isStored: true,
    mayYield: (member) => member === ORDER,
    // The order is taken out first, as its empty title would add an empty piece to the label.
    label: (key, { [ORDER]: _, ...values }) =>
      ids.find(idOf(key))?.name ??
      beginningOf(
        Object.values(values)
          .map((value) => record(value)?.title ?? value)
          .join(', '),
      ),
    lacks: (key) => (ids.find(idOf(key)) ? undefined : { project: idOf(key) }),
    *read(known) {
      for (const bound of ids.list()) {
        const key = PREFIX + bound.id;
        yield [key, look(bound, known(key))];
      }
    },
    look(key, known) {
      const bound = ids.find(idOf(key));
      return bound ? look(bound, known(key)) : MISSING;
    },
    write(key, wanted) {
      const bound = ids.find(idOf(key));
      if (!bound) return;
      const { content, [ORDER]: last, ...entries } = wanted ?? {};
      const order = record(last)?.order;
      // With the order b, a, entry b gets 0 and a gets 1. An entry c that the order leaves out,
      // with place 2, gets 1000002 and so comes after them. Without any order, all are sorted by
      // their `place`.
      const placeOf = ([name, value]: [string, Json]) => {
        const place = Array.isArray(order) ? order.indexOf(name.slice(ENTRY.length)) : -1;
        return place < 0 ? Number(record(value)?.place ?? 0) + 1e6 : place;
      };
      // The id comes last, so the member's name wins over an id within the value.
      const given = Object.entries(entries)
        .sort((a, b) => placeOf(a) - placeOf(b))
        .map(([name, value]) => ({ ...record(value), id: name.slice(ENTRY.length) }));
      // Entries win over `content`. Plain content is stored just when it is a string and no entry
      // came with it.
      const isList = given.length > 0 || typeof content !== 'string';
      const memory = isList ? memoryFrom(memoryEntries.parse(given)) : { content };
      // Without `wanted` the column becomes null, which `look` then reports as DROPPED.
      const text = wanted ? JSON.stringify(memory) : null;
      if (bound.group) setGroup.run(text, bound.group);
      else setProject.run(text, bound.project);
    },
  };
}
