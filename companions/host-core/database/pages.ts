import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

/** A row as its page holds it. An integer key is in `rowid` alone, and null among the values. */
export interface PageRow {
  rowid: number;
  values: (string | number | null)[];
}

const HEADER_BYTES = 100;
const SIGNATURE = 'SQLite format 3\0';
const USUAL_PAGE_BYTES = 4096;
/** The first byte of a page that holds rows of a table. */
const ROWS = 0x0d;
/** Bytes of whole numbers, by their type. */
const INTEGER_BYTES = [0, 1, 2, 3, 4, 6, 8];

/** Reads a row's bytes one value after the other. Fails when there are no more. */
class RowReader {
  constructor(
    readonly bytes: Buffer,
    public at = 0,
  ) {}

  /** One to nine bytes, each of which says whether another one follows. */
  number(): number {
    let value = 0;
    for (let count = 1; count < 9; count += 1) {
      const byte = this.bytes.readUInt8(this.at++);
      value = value * 128 + (byte & 0x7f);
      if (byte < 0x80) return value;
    }
    return value * 256 + this.bytes.readUInt8(this.at++);
  }

  /** Null for what is neither a text nor a number that fits. */
  value(type: number): string | number | null {
    if (type === 8 || type === 9) return type - 8;
    const length = INTEGER_BYTES[type] ?? (type === 7 ? 8 : Math.floor((type - 12) / 2));
    const start = this.at;
    this.at += length;
    if (this.at > this.bytes.length) throw new RangeError('the row ends too early');
    if (type > 12 && type % 2 === 1) return this.bytes.toString('utf8', start, this.at);
    return length > 0 && type < 6 ? this.bytes.readIntBE(start, length) : null;
  }
}

/**
 * The rows of all tables in a database file, page by page, also of pages that nothing leads to any
 * more since others are lost. Pages that were given back are left out, as far as they are known.
 */
export function* rowsInPages(file: string): Generator<PageRow> {
  const handle = openSync(file, 'r');
  try {
    const read = (position: number, length: number) => {
      const bytes = Buffer.alloc(length);
      return bytes.subarray(0, readSync(handle, bytes, 0, length, position));
    };
    const header = read(0, HEADER_BYTES);
    const isLegible = header.toString('latin1', 0, SIGNATURE.length) === SIGNATURE;
    // The largest size does not fit into its two bytes, and is written as 1.
    const size = isLegible ? header.readUInt16BE(16) : USUAL_PAGE_BYTES;
    const pageBytes = size === 1 ? 65_536 : size;
    const usable = pageBytes - (isLegible ? header.readUInt8(20) : 0);
    const pageAt = (number: number) => read((number - 1) * pageBytes, pageBytes);

    const { size: fileBytes } = fstatSync(handle);

    const unused = new Set<number>();
    for (let list = isLegible ? header.readUInt32BE(32) : 0; list > 0 && !unused.has(list); ) {
      const page = pageAt(list);
      unused.add(list);
      if (page.length < pageBytes) break;
      const count = Math.min(page.readUInt32BE(4), pageBytes / 4 - 2);
      for (let index = 0; index < count; index += 1) unused.add(page.readUInt32BE(8 + 4 * index));
      list = page.readUInt32BE(0);
    }

    /** Collects a row that goes on in other pages, of which each names the next. */
    const wholeRow = (page: Buffer, start: number, length: number): Buffer => {
      if (length > fileBytes) throw new RangeError('the row is longer than the file');
      const most = usable - 35;
      if (length <= most) return page.subarray(start, start + length);
      const least = Math.floor(((usable - 12) * 32) / 255) - 23;
      const even = least + ((length - least) % (usable - 4));
      const here = even <= most ? even : least;
      const parts = [page.subarray(start, start + here)];
      let next = page.readUInt32BE(start + here);
      for (let left = length - here; left > 0; left -= usable - 4) {
        const more = pageAt(next);
        parts.push(more.subarray(4, 4 + Math.min(left, usable - 4)));
        next = more.readUInt32BE(0);
      }
      return Buffer.concat(parts);
    };

    const rowAt = (page: Buffer, start: number): PageRow => {
      const cell = new RowReader(page, start);
      const length = cell.number();
      const rowid = cell.number();
      const types = new RowReader(wholeRow(page, cell.at, length));
      const end = types.number();
      const row = new RowReader(types.bytes, end);
      const values: PageRow['values'] = [];
      while (types.at < end) values.push(row.value(types.number()));
      return { rowid, values };
    };

    const count = Math.ceil(fileBytes / pageBytes);
    for (let number = 1; number <= count; number += 1) {
      const page = unused.has(number) ? undefined : pageAt(number);
      const start = number === 1 ? HEADER_BYTES : 0;
      if (page?.[start] !== ROWS) continue;
      const rows = page.readUInt16BE(start + 3);
      for (let index = 0; index < rows; index += 1) {
        try {
          yield rowAt(page, page.readUInt16BE(start + 8 + 2 * index));
        } catch (error) {
          // A part of it is lost.
          if (!(error instanceof RangeError)) throw error;
        }
      }
    }
  } finally {
    closeSync(handle);
  }
}
