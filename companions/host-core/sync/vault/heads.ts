import * as z from 'zod';
import type { ConfigSyncCategory } from '#shared/host';
import { latest } from '../record.ts';
import { isVaultName } from './names.ts';

const DAY_MS = 24 * 60 * 60_000;
/** Packs dropped longer ago than this have no more readers. */
export const KEPT_MS = 7 * DAY_MS;
const KEPT_REVISIONS = 50;
/** One of each day is kept for so long. */
export const REVISIONS_KEPT_MS = 90 * DAY_MS;

const name = z.string().refine(isVaultName);
const time = z.number().int().nonnegative();
/** A newer version may share more. What this one does not know stays in its heads. */
const category = z.string().regex(/^[a-z][a-zA-Z]{0,31}$/);

const head = z.object({
  /** By device, how many heads it has written. The highest that the writer has read. */
  seen: z.record(z.string().max(32), z.number().int().nonnegative()),
  /** The packs that count now, with the number of records. */
  packs: z.record(name, z.tuple([category, time])),
  /** The heads that were read whole. They no longer count. */
  replaces: z.array(name),
  /** Packs that nobody needs any more, and since when. */
  dropped: z.record(name, time),
  /** The states to go back to, newest last. */
  revisions: z.array(z.object({ name, at: time, records: time, packs: z.array(name) })),
});
export type Head = z.output<typeof head>;
export type Revision = Head['revisions'][number];

/** Nothing for a text that is no head. */
export function readHead(text: string): Head | undefined {
  try {
    return head.parse(JSON.parse(text));
  } catch {
    return undefined;
  }
}

/** Joins several heads. Those that another one replaces do not count. */
export function mergeHeads(heads: ReadonlyMap<string, Head>): Head {
  const replaced = new Set([...heads.values()].flatMap(({ replaces }) => replaces));
  const current = [...heads].flatMap(([key, value]) => (replaced.has(key) ? [] : value));
  const dropped = latest(...current.map((value) => value.dropped));
  const packs = new Map(current.flatMap((value) => Object.entries(value.packs)));
  for (const key of Object.keys(dropped)) packs.delete(key);
  const revisions = new Map(
    current.flatMap((value) => value.revisions).map((revision) => [revision.name, revision]),
  );
  return {
    seen: latest(...[...heads.values()].map(({ seen }) => seen)),
    packs: Object.fromEntries(packs),
    replaces: [...heads.keys()],
    dropped,
    revisions: [...revisions.values()].sort((a, b) => a.at - b.at || (a.name < b.name ? -1 : 1)),
  };
}

const dayOf = (at: number) => Math.floor(at / DAY_MS);

/** The newest ones, and the last of each day for some months. */
function keptRevisions(revisions: readonly Revision[], now: number): Revision[] {
  return revisions.filter(({ at }, index) => {
    if (index >= revisions.length - KEPT_REVISIONS) return true;
    const next = revisions[index + 1];
    const isLastOfDay = !next || dayOf(next.at) !== dayOf(at);
    return isLastOfDay && now - at < REVISIONS_KEPT_MS;
  });
}

export interface NewHead {
  name: string;
  /** Of the device that writes it. */
  device: string;
  now: number;
  /** The number of records that there are. */
  records: number;
  added: ReadonlyMap<string, readonly [ConfigSyncCategory, number]>;
  /** Packs whose records lie in the added ones, or that are lost. */
  folded: ReadonlySet<string>;
}

/** The head that comes after what was read. */
export function nextHead(read: Head, { name, device, now, records, added, folded }: NewHead): Head {
  const packs = Object.fromEntries([
    ...Object.entries(read.packs).filter(([key]) => !folded.has(key)),
    ...[...added].map(([key, [of, count]]): [string, Head['packs'][string]] => [key, [of, count]]),
  ]);
  // Servers tell the time in whole seconds, so that a clock set by them may go back a little.
  const at = Math.max(now, (read.revisions.at(-1)?.at ?? 0) + 1);
  const revision = { name, at, records, packs: Object.keys(packs) };
  const revisions = keptRevisions([...read.revisions, revision], now);
  const needed = new Set(revisions.flatMap((kept) => kept.packs));
  const before = [...Object.keys(read.packs), ...read.revisions.flatMap((kept) => kept.packs)];
  const dropped = new Map(Object.entries(read.dropped).filter(([, at]) => now - at < 2 * KEPT_MS));
  for (const key of before) if (!needed.has(key) && !dropped.has(key)) dropped.set(key, now);
  return {
    seen: { ...read.seen, [device]: (read.seen[device] ?? 0) + 1 },
    packs,
    replaces: read.replaces,
    dropped: Object.fromEntries(dropped),
    revisions,
  };
}
