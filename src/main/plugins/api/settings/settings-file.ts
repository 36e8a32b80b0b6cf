import { lstat, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { readRegularFile, replaceFile } from '#node/files';
import { type JsonRecord, readableJson, record } from '#shared/values';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import { invalid } from '../api-error.ts';
import { createSpacedWork } from '../spaced-work.ts';

/** Largest file of settings. Plugins with more data keep files of their own. */
const MAX_BYTES = 4 * 1024 * 1024;

const FILE = 'settings.json';
const DAMAGED = 'settings.damaged.json';

/** The settings of each plugin, as they lie in the plugin's own folder. */
export interface SettingsFiles {
  /** The stored settings; nothing where there is no file, or one that can't be read. */
  read(run: LoadedPlugin): Promise<JsonRecord>;
  /** Stores what `edit` makes of it, before anybody else can change it. */
  edit(run: LoadedPlugin, edit: (stored: JsonRecord) => JsonRecord): Promise<void>;
}

const isShort = (text: string) => Buffer.byteLength(text) <= MAX_BYTES;

function textOf(settings: JsonRecord): string {
  let text: string;
  try {
    text = JSON.stringify(settings);
  } catch {
    throw invalid('plugin settings must be JSON serializable');
  }
  // Indenting what is too long already could take seconds.
  if (isShort(text)) text = readableJson(settings);
  if (isShort(text)) return text;
  throw invalid(`plugin settings must not exceed ${MAX_BYTES} bytes`);
}

/** Reading and writing long settings takes a tenth of this. */
const REST_MS_PER_BYTE = 400 / MAX_BYTES;

/** The file's contents and length. */
interface Loaded {
  /** Absent where there is no file, or none that makes sense. */
  settings?: JsonRecord;
  /** The file has content that can't be read, which may be worth a look to its user. */
  isDamaged?: boolean;
  bytes: number;
}

export function createSettingsFiles(): SettingsFiles {
  const inOrder = createSpacedWork<{ bytes: number }>(
    // Refused settings may have been longer than any.
    (tookMs, done) => (done ? done.bytes * REST_MS_PER_BYTE : 9 * tookMs),
  );
  const pathOf = (run: LoadedPlugin) => join(run.dataDir, FILE);

  async function load(run: LoadedPlugin): Promise<Loaded> {
    const path = pathOf(run);
    const entry = await lstat(path).catch(() => undefined);
    if (!entry) return { bytes: 0 };
    // The plugin writes here, too. A link would have us read any file for it.
    if (!entry.isFile()) return { isDamaged: true, bytes: 0 };
    try {
      const { bytes, isWhole } = await readRegularFile(path, MAX_BYTES);
      const settings = isWhole ? record(JSON.parse(bytes.toString('utf8'))) : undefined;
      return settings
        ? { settings, bytes: bytes.length }
        : { isDamaged: true, bytes: bytes.length };
    } catch {
      return { isDamaged: true, bytes: Math.min(entry.size, MAX_BYTES) };
    }
  }

  return {
    async read(run) {
      const { settings = {} } = await inOrder(run, () => load(run));
      return settings;
    },
    async edit(run, edit) {
      await inOrder(run, async () => {
        const { settings = {}, isDamaged } = await load(run);
        const text = textOf(edit(settings));
        if (isDamaged) await rename(pathOf(run), join(run.dataDir, DAMAGED));
        await replaceFile(pathOf(run), text, 0o600);
        return { bytes: text.length };
      });
    },
  };
}
