import { crc32 } from 'node:zlib';

export interface ZipEntry {
  /** With "/" between folders. */
  name: string;
  data: Uint8Array;
}

const VERSION = 20;

/** The fields that a file's header shares with its line in the directory. */
function describe(name: Buffer, data: Uint8Array): Buffer {
  const fields = Buffer.alloc(26);
  fields.writeUInt16LE(VERSION, 0);
  fields.writeUInt32LE(crc32(data), 10);
  fields.writeUInt32LE(data.length, 14);
  fields.writeUInt32LE(data.length, 18);
  fields.writeUInt16LE(name.length, 22);
  return fields;
}

function directoryLine(name: Buffer, described: Buffer, offset: number): Buffer {
  const start = Buffer.from('PK\x01\x02\0\0', 'latin1');
  start.writeUInt16LE(VERSION, 4);
  const end = Buffer.alloc(14);
  end.writeUInt32LE(offset, 10);
  return Buffer.concat([start, described, end, name]);
}

function directoryEnd(entries: number, size: number, offset: number): Buffer {
  const end = Buffer.alloc(22);
  end.write('PK\x05\x06', 'latin1');
  end.writeUInt16LE(entries, 8);
  end.writeUInt16LE(entries, 10);
  end.writeUInt32LE(size, 12);
  end.writeUInt32LE(offset, 16);
  return end;
}

const lengthOf = (pieces: readonly Uint8Array[]) =>
  pieces.reduce((sum, { length }) => sum + length, 0);

/**
 * A ZIP archive without compression and without dates: the same files always give the same bytes, so
 * that a checksum tells whether a plugin has changed.
 */
export function buildStoreZip(entries: readonly ZipEntry[]): Buffer {
  const contents: Uint8Array[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const entry of entries) {
    const name = Buffer.from(entry.name);
    const described = describe(name, entry.data);
    const block = [Buffer.from('PK\x03\x04', 'latin1'), described, name, entry.data];
    contents.push(...block);
    directory.push(directoryLine(name, described, offset));
    offset += lengthOf(block);
  }
  const end = directoryEnd(entries.length, lengthOf(directory), offset);
  return Buffer.concat([...contents, ...directory, end]);
}
