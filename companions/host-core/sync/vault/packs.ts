import type { ConfigSyncCategory } from '#shared/host';
import { record } from '#shared/values';
import type { SharedRecord } from '../record.ts';
import { receivedRecord } from '../stored-record.ts';

/** Most text in one pack, so that reading it holds nobody up. */
export const PACK_BYTES = 1024 * 1024;
/** A single record may be as long, and has a pack of its own then. */
export const MAX_PACK_BYTES = 4 * PACK_BYTES;

export interface PackRecord {
  key: string;
  /** The record's text, as it is stored. */
  state: string;
}

/** Cuts a list of records into those that go into one pack each. */
export function* inPacks(records: readonly PackRecord[]): Generator<PackRecord[]> {
  let pack: PackRecord[] = [];
  let bytes = 0;
  for (const entry of records) {
    const size = entry.key.length + entry.state.length;
    if (pack.length > 0 && bytes + size > PACK_BYTES) {
      yield pack;
      pack = [];
      bytes = 0;
    }
    pack.push(entry);
    bytes += size;
  }
  if (pack.length > 0) yield pack;
}

export function writePack(category: ConfigSyncCategory, records: readonly PackRecord[]): string {
  const entries = records.map(({ key, state }) => `${JSON.stringify(key)}:${state}`);
  return `{"category":"${category}","records":{${entries.join()}}}`;
}

export interface ReceivedPack {
  category: string;
  size: number;
  /** Each is checked when it is taken, so that a full pack holds nobody up. Can be taken once. */
  records: Iterable<[key: string, record: SharedRecord]>;
}

function* soundRecords(entries: readonly [string, unknown][]): ReceivedPack['records'] {
  for (const [key, value] of entries) {
    const received = receivedRecord(value);
    if (received) yield [key, received];
  }
}

/** A pack that another device wrote. What is no record is left out. */
export function readPack(text: string): ReceivedPack {
  const { category, records } = record(JSON.parse(text)) ?? {};
  const entries = Object.entries(record(records) ?? {});
  return { category: String(category), size: entries.length, records: soundRecords(entries) };
}
