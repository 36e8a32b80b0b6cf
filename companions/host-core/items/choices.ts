import type { ActivationScope, Place } from '#shared/projects';
import { record } from '#shared/values';
import type { Core } from '../core.ts';
import { readStoredJson } from '../database/stored-json.ts';
import { folderKey } from '../projects/paths.ts';

/**
 * The user's decisions about an item that lies in a file. They stay on this device, out of that
 * file.
 */
export interface Choice {
  enabled?: boolean;
  scope?: ActivationScope;
  source?: 'imported';
  /** Moved from here into the folder of a project: other devices keep theirs. */
  isElsewhere?: boolean;
  /** A digest of a project's server at the time when the user agreed to it. */
  agreedTo?: string;
}

export interface Choices {
  of(id: string, place: Place): Choice;
  /** Changes some of the decisions; absent members stay as they were. */
  change(id: string, place: Place, choice: Choice): void;
  forget(id: string, place: Place): void;
  /** The ids that were switched off, in their order. */
  switchedOff(): string[];
}

const projectOf = ({ level, projectPath }: Place) =>
  level === 'project' ? folderKey(projectPath ?? '') : '';

export function createChoices({ database }: Core, kind: string): Choices {
  const find = database.prepare<[string, string, string], { fields: string }>(
    'SELECT fields FROM items WHERE kind = ? AND project = ? AND id = ?',
  );
  const all = database.prepare<[string], { id: string; fields: string }>(
    "SELECT id, fields FROM items WHERE kind = ? AND project = '' ORDER BY id",
  );
  const put = database.prepare<[string, string, string, string]>(
    `INSERT INTO items (kind, project, id, fields) VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET fields = excluded.fields`,
  );
  const remove = database.prepare<[string, string, string]>(
    'DELETE FROM items WHERE kind = ? AND project = ? AND id = ?',
  );

  const read = (id: string, fields = '{}'): Choice =>
    record(readStoredJson(`what was chosen for ${kind} ${id}`, fields)) ?? {};
  const of = (id: string, place: Place) => read(id, find.get(kind, projectOf(place), id)?.fields);

  return {
    of,
    change(id, place, choice) {
      const given = Object.entries(choice).filter(([, value]) => value !== undefined);
      const fields = { ...of(id, place), ...Object.fromEntries(given) };
      put.run(kind, projectOf(place), id, JSON.stringify(fields));
    },
    forget(id, place) {
      remove.run(kind, projectOf(place), id);
    },
    switchedOff: () =>
      all.all(kind).flatMap(({ id, fields }) => (read(id, fields).enabled === false ? id : [])),
  };
}
