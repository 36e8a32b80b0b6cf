import { closeSync, constants, createReadStream, openSync, readSync } from 'node:fs';
import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { readRegularFile, requireRegularFile } from '#node/files';
import { MAX_NDJSON_FRAME_BYTES, readNdjsonLines } from '#shared/rpc';
import { type JsonRecord, record } from '#shared/values';
import { readWhole } from '../findings.ts';

/** The names in a folder, in the order of their characters; none in one that cannot be listed. */
export async function namesIn(folder: string, ending = ''): Promise<string[]> {
  const names = await readdir(folder).catch(() => []);
  return names.filter((name) => name.endsWith(ending)).sort();
}

/** A line as a record, without members when it is none. */
export function parseLine(line: string): JsonRecord {
  try {
    return record(JSON.parse(line)) ?? {};
  } catch {
    return {};
  }
}

/** Files read side by side: most are short, and the time goes into opening them. */
const AT_ONCE = 8;

/** Runs the work for each item, and keeps their order; items that fail are left out. */
export async function ofEach<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result | undefined>,
): Promise<Result[]> {
  const results: (Result | undefined)[] = [];
  const waiting = items.entries();
  const takeNext = async () => {
    for (const [index, item] of waiting) results[index] = await work(item).catch(() => undefined);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, takeNext));
  return results.filter((result) => result !== undefined);
}

/** The JSONL files in the folders of a folder. */
export async function filesByFolder(root: string): Promise<string[]> {
  const files = await ofEach(await namesIn(root), async (folder) =>
    (await namesIn(join(root, folder), '.jsonl')).map((name) => join(root, folder, name)),
  );
  return files.flat();
}

export interface Document {
  path: string;
  data: JsonRecord;
}

/** The JSON documents of a folder, without those that can't be read. */
export const readDocuments = async (folder: string): Promise<Document[]> =>
  ofEach(await namesIn(folder, '.json'), async (name) => {
    const path = join(folder, name);
    const text = (await readShortFile(path)) ?? (await readWhole(path, MAX_NDJSON_FRAME_BYTES));
    return { path, data: parseLine(text) };
  });

/** The last whole lines of a file that is longer than `bytes`. */
export async function readLastLines(path: string, bytes: number): Promise<string[]> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const { buffer, bytesRead } = await file.read(Buffer.alloc(bytes), 0, bytes, size - bytes);
    // The first line has lost its beginning.
    return buffer.toString('utf8', 0, bytesRead).split('\n').slice(1);
  } finally {
    await file.close();
  }
}

type TakeRecord = (entry: JsonRecord, bytesRead: number) => 'enough' | undefined;

/** Shorter files are read in one go. */
const WHOLE_BYTES = 1024 * 1024;
let buffer: Buffer | undefined;

/** Nothing for a longer file. Opened like this, a pipe keeps nobody waiting. */
function readAtOnce(path: string): string | undefined {
  buffer ??= Buffer.allocUnsafeSlow(WHOLE_BYTES);
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const length = readSync(file, buffer, 0, WHOLE_BYTES, null);
    return length < WHOLE_BYTES ? buffer.toString('utf8', 0, length) : undefined;
  } finally {
    closeSync(file);
  }
}

/** Longest turn before others have theirs: this process also answers the windows. */
const TURN_MS = 4;
let turnEnds = 0;
/** The disk is slow when a short file takes longer. */
const SLOW_MS = 2;
/** Files that are read without holding up the process once the disk was slow. */
const FILES_ASIDE = 50;
let filesAside = 0;

/**
 * The text of a short file; nothing for a longer one. A home can hold ten thousand of them. To be called
 * back for each takes several times as long as reading it, unless the disk is slow.
 */
async function readShortFile(path: string): Promise<string | undefined> {
  if (filesAside > 0) {
    filesAside -= 1;
    const { bytes, isWhole } = await readRegularFile(path, WHOLE_BYTES);
    return isWhole ? bytes.toString() : undefined;
  }
  if (performance.now() > turnEnds) {
    await nextTurn();
    turnEnds = performance.now() + TURN_MS;
  }
  const started = performance.now();
  const text = readAtOnce(path);
  if (performance.now() - started > SLOW_MS) filesAside = FILES_ASIDE;
  return text;
}

function readLines(text: string, take: TakeRecord): void {
  for (let start = 0; start < text.length; ) {
    const newline = text.indexOf('\n', start);
    const end = newline < 0 ? text.length : newline;
    const line = text.slice(start, end);
    start = end + 1;
    if (line.trim() && take(parseLine(line), start) === 'enough') return;
  }
}

/**
 * Hands every line of a JSONL file that is not blank to `take`, until that answers "enough". Of a long
 * file only one piece is held at a time, so it may be of any size.
 */
export async function readRecords(path: string, take: TakeRecord): Promise<void> {
  const text = await readShortFile(path);
  if (text !== undefined) return readLines(text, take);
  await requireRegularFile(path);
  await new Promise<void>((resolve, reject) => {
    const file = createReadStream(path, { highWaterMark: WHOLE_BYTES });
    const stop = (error?: unknown) => {
      lines.close();
      file.destroy();
      if (error) reject(error);
    };
    const lines = readNdjsonLines(
      file,
      (line) => {
        if (!line.trim()) return;
        try {
          if (take(parseLine(line), file.bytesRead) === 'enough') stop();
        } catch (error) {
          stop(error);
        }
      },
      { onError: stop },
    );
    file.once('error', reject);
    file.once('close', resolve);
  });
}
