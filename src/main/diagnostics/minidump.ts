import { open } from 'node:fs/promises';

/** The kind of process that crashed. */
export type CrashedProcess = 'main' | 'renderer' | 'gpu' | 'utility' | 'unknown';

/** By the word that the dump has for it. */
const KINDS = new Map<string | undefined, CrashedProcess>([
  ['browser', 'main'],
  ['main', 'main'],
  ['renderer', 'renderer'],
  ['gpu', 'gpu'],
  ['gpu-process', 'gpu'],
  ['utility', 'utility'],
  ['plugin', 'utility'],
  ['ppapi', 'utility'],
  ['zygote', 'utility'],
  ['sandbox', 'utility'],
]);

const classifyProcessType = (type: string | undefined) => KINDS.get(type) ?? 'unknown';

/** Annotations stand near the beginning or the end of a dump, which may be very large. */
const ANNOTATION_SCAN_SLICE = 512 * 1024;
const SLICE_GAP = Buffer.alloc(4);

const MAX_VALUE_BYTES = 32;
const MAX_PADDING = 4;

async function readDumpForAnnotations(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    if (size <= 2 * ANNOTATION_SCAN_SLICE) return await file.readFile();
    const read = async (position: number) => {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(ANNOTATION_SCAN_SLICE), {
        position,
      });
      return buffer.subarray(0, bytesRead);
    };
    return Buffer.concat([await read(0), SLICE_GAP, await read(size - ANNOTATION_SCAN_SLICE)]);
  } finally {
    await file.close();
  }
}

/** Dumps write a text as its length in four bytes, its characters, and a zero. */
function encodeMinidumpUtf8Key(text: string): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32LE(text.length);
  return Buffer.concat([length, Buffer.from(text, 'latin1'), Buffer.alloc(1)]);
}

/**
 * Nothing when what stands there is not the short plain word that values are. Not every browser
 * ends them with a zero.
 */
function readMinidumpUtf8(bytes: Buffer, offset: number): string | undefined {
  if (offset + 4 > bytes.length) return undefined;
  const length = bytes.readUInt32LE(offset);
  const end = offset + 4 + length;
  if (length > MAX_VALUE_BYTES || end > bytes.length) return undefined;
  const text = bytes.toString('latin1', offset + 4, end);
  return /^[a-z][a-z0-9_-]*$/.test(text) ? text : undefined;
}

/** The value follows its name, after up to four bytes of padding. */
function readDumpAnnotation(bytes: Buffer, name: string): string | undefined {
  const key = encodeMinidumpUtf8Key(name);
  for (let at = bytes.indexOf(key); at >= 0; at = bytes.indexOf(key, at + 1)) {
    for (let padding = 0; padding <= MAX_PADDING; padding += 1) {
      const value = readMinidumpUtf8(bytes, at + key.length + padding);
      if (value) return value;
    }
  }
  return undefined;
}

/** "unknown" also for a dump that can't be read. */
export async function processTypeOfDump(path: string): Promise<CrashedProcess> {
  try {
    return classifyProcessType(readDumpAnnotation(await readDumpForAnnotations(path), 'ptype'));
  } catch {
    return 'unknown';
  }
}
