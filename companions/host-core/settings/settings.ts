/*
 * Keeps the settings as one JSON text per name in the database. A read gathers all rows and passes
 * them through `soundSettings`; a write touches the names it is given and answers with a fresh
 * read. Nothing is cached, so the table alone holds the state.
 */
import * as z from 'zod';
import type { ImageGenerationBinding } from '#shared/models';
import { type AppSettings, soundSettings } from '#shared/settings';
import type { Core } from '../core.ts';
import { readStoredJson } from '../database/stored-json.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';

export interface SettingsStore {
  read(): AppSettings;
  /** Drops the image models of all other providers. */
  keepImageModelsOf(providerIds: readonly string[]): void;
  handlers: StoreHandlers<'settings.get' | 'settings.set'>;
}

/** Null takes these away. Others may hold it as a value of their own. */
const REMOVABLE: ReadonlySet<string> = new Set(['speech'] satisfies (keyof AppSettings)[]);

/** Members are kept one by one, also those that this version does not know. */
export function createSettingsStore({ database }: Core): SettingsStore {
  const all = database.prepare<[], { name: string; value: string }>(
    'SELECT name, value FROM settings',
  );
  const set = database.prepare<[string, string]>(
    'INSERT INTO settings (name, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
  );

  const remove = database.prepare<[string]>('DELETE FROM settings WHERE name = ?');

  const read = (): AppSettings =>
    soundSettings(
      Object.fromEntries(
        all.all().flatMap(({ name, value }) => {
          const stored = readStoredJson(`setting ${name}`, value);
          // A value that comes back undefined drops out by itself, and the other settings still
          // load.
          return stored === undefined ? [] : [[name, stored]];
        }),
      ),
    );

  const write = (changes: Record<string, unknown>): AppSettings => {
    for (const [name, value] of Object.entries(changes)) {
      // With `{ speech: null }` the row goes away. Null under another name is stored as the text
      // "null", and undefined leaves the row as it was.
      if (value === null && REMOVABLE.has(name)) remove.run(name);
      else if (value !== undefined) set.run(name, JSON.stringify(value));
    }
    return read();
  };

  return {
    read,
    keepImageModelsOf(providerIds) {
      const { imageGeneration, imageGenerationModels } = read();
      const isKept = ({ providerId }: ImageGenerationBinding) => providerIds.includes(providerId);
      // Undefined means no change here. A chosen model of a dropped provider becomes a stored
      // null, as `imageGeneration` is not in `REMOVABLE`.
      write({
        imageGeneration: imageGeneration && !isKept(imageGeneration) ? null : undefined,
        imageGenerationModels: imageGenerationModels?.filter(isKept),
      });
    },
    handlers: {
      'settings.get': read,
      'settings.set': accept(z.record(z.string(), z.unknown()), write),
    },
  };
}
