import { lstat, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { createInOrder, readRegularFile, replaceFile } from '#main/core';
import { type JsonRecord, record } from '#shared/values';
import type { PluginRun } from '../../process/run.ts';
import { invalid } from '../refusal.ts';

/** Whoever needs more than this keeps files of its own. */
const MAX_BYTES = 4 * 1024 * 1024;

const FILE = 'settings.json';
const DAMAGED = 'settings.damaged.json';

/** The settings of each plugin, as they lie in the plugin's own folder. */
export interface SettingsFiles {
  /** What is stored; nothing where there is no file, or one that can't be read. */
  read(run: PluginRun): Promise<JsonRecord>;
  /** Stores what `edit` makes of it, before anybody else can change it. */
  edit(run: PluginRun, edit: (stored: JsonRecord) => JsonRecord): Promise<void>;
}

function textOf(settings: JsonRecord): string {
  let text: string;
  try {
    text = JSON.stringify(settings, null, 2);
  } catch {
    throw invalid('plugin settings must be JSON serializable');
  }
  if (Buffer.byteLength(text) <= MAX_BYTES) return text;
  throw invalid(`plugin settings must not exceed ${MAX_BYTES} bytes`);
}

export function createSettingsFiles(): SettingsFiles {
  const inOrder = createInOrder<string>();
  const pathOf = (run: PluginRun) => join(run.dataDir, FILE);

  /** "missing" and "damaged" both read as nothing, but the latter may be worth something to its user. */
  async function load(run: PluginRun): Promise<JsonRecord | 'missing' | 'damaged'> {
    const path = pathOf(run);
    const entry = await lstat(path).catch(() => undefined);
    if (!entry) return 'missing';
    // The plugin writes here, too. A link would have us read any file for it.
    if (!entry.isFile()) return 'damaged';
    try {
      const { bytes, isWhole } = await readRegularFile(path, MAX_BYTES);
      return (isWhole && record(JSON.parse(bytes.toString('utf8')))) || 'damaged';
    } catch {
      return 'damaged';
    }
  }

  return {
    async read(run) {
      const stored = await load(run);
      return typeof stored === 'string' ? {} : stored;
    },
    edit: (run, edit) =>
      inOrder(run.dataDir, async () => {
        const stored = await load(run);
        const text = textOf(edit(typeof stored === 'string' ? {} : stored));
        if (stored === 'damaged') await rename(pathOf(run), join(run.dataDir, DAMAGED));
        await replaceFile(pathOf(run), text, 0o600);
      }),
  };
}
