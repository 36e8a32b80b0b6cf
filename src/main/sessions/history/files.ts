import { createReadStream } from 'node:fs';
import { open, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readNdjsonLines } from '#shared/rpc';
import { type JsonRecord, record } from '#shared/values';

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

/** The JSON documents of a folder that are records. */
export async function readDocuments(folder: string): Promise<{ path: string; data: JsonRecord }[]> {
  const documents = [];
  for (const name of await namesIn(folder, '.json')) {
    const path = join(folder, name);
    documents.push({ path, data: parseLine(await readFile(path, 'utf8').catch(() => '')) });
  }
  return documents;
}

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

/**
 * Hands every line of a JSONL file that is not blank to `read`, until that answers "enough". Only
 * one line is held at a time, so the file may be of any size.
 */
export function readRecords(
  path: string,
  read: (entry: JsonRecord, bytesRead: number) => 'enough' | undefined,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const file = createReadStream(path);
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
          if (read(parseLine(line), file.bytesRead) === 'enough') stop();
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
