import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { createInOrder } from '#main/core';
import { replaceFile } from '#node/files';
import { record } from '#shared/values';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';

const MAX_WRITE_LEDGER_ENTRIES = 2000;

/** File systems round the time, and some programs set it anew without a change. */
const TOLERANCE_MS = 1000;

/** The files that plugins have written themselves. Some may delete those without a question. */
export interface WriteLedgers {
  /** Call it when the file stands. */
  recordWrite(run: LoadedPlugin, path: string): Promise<void>;
  /** False as well for a file that somebody has changed or replaced since. */
  ownsWrite(run: LoadedPlugin, path: string): Promise<boolean>;
  /** Forgets a file that is gone: another one in its place is somebody else's. */
  forget(run: LoadedPlugin, path: string): Promise<void>;
}

/**
 * Keeps a list for each plugin in a folder that plugins can't write: by a list of their own making
 * they could delete any file of a project.
 */
export function createWriteLedgers(folder: string): WriteLedgers {
  const lists = new Map<string, Promise<Map<string, number>>>();
  const save = createInOrder<string>();
  const unsaved = new Set<string>();

  // The plugin's data folder has its id in a form that is safe as a name.
  const fileOf = ({ dataDir }: LoadedPlugin) => join(folder, `${basename(dataDir)}.json`);

  async function read(file: string): Promise<Map<string, number>> {
    try {
      const entries = Object.entries(record(JSON.parse(await readFile(file, 'utf8'))) ?? {});
      return new Map(
        entries.filter((entry): entry is [string, number] => typeof entry[1] === 'number'),
      );
    } catch {
      return new Map();
    }
  }

  function listOf(run: LoadedPlugin): Promise<Map<string, number>> {
    const file = fileOf(run);
    const list = lists.get(file) ?? read(file);
    lists.set(file, list);
    return list;
  }

  /** Many changes at once are written once. A list that can't be written lasts until the end. */
  async function keep(run: LoadedPlugin, list: Map<string, number>): Promise<void> {
    const file = fileOf(run);
    if (unsaved.has(file)) return;
    unsaved.add(file);
    await save(file, async () => {
      unsaved.delete(file);
      await replaceFile(file, JSON.stringify(Object.fromEntries(list)), 0o600);
    }).catch(() => {});
  }

  const timeOf = async (path: string) => (await stat(path)).mtimeMs;

  return {
    async recordWrite(run, path) {
      const list = await listOf(run);
      list.set(path, await timeOf(path).catch(() => Date.now()));
      for (const oldest of list.keys()) {
        if (list.size <= MAX_WRITE_LEDGER_ENTRIES) break;
        list.delete(oldest);
      }
      void keep(run, list);
    },
    async ownsWrite(run, path) {
      const written = (await listOf(run)).get(path);
      const current = await timeOf(path).catch(() => undefined);
      if (written === undefined || current === undefined) return false;
      return Math.abs(current - written) <= TOLERANCE_MS;
    },
    async forget(run, path) {
      const list = await listOf(run);
      if (list.delete(path)) void keep(run, list);
    },
  };
}
