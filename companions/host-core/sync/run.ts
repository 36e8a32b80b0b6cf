import type { ConfigSyncCategory, ConfigSyncProgress } from '#shared/host';
import { EarlyPacks } from './early-packs.ts';
import { SyncError } from './failure.ts';
import { type Ledger, MAX_RECORDS } from './ledger.ts';
import type { Memory } from './memory.ts';
import { isAlive, join, NEVER, type SharedRecord } from './record.ts';
import type { Settler } from './settler.ts';
import type { RemoteFolder } from './vault/folder.ts';
import { inPacks, type PackRecord } from './vault/packs.ts';
import type { Reading, Vault, Written } from './vault/vault.ts';

export interface RunOptions {
  folder: RemoteFolder;
  vault: Vault;
  ledger: Ledger;
  settler: Settler;
  memory: Memory;
  /** The categories that this device shares, in the order in which they are put in force. */
  categories: readonly ConfigSyncCategory[];
  /** The user waits for it, perhaps as another device can't read the vault. */
  isAsked?: boolean;
  /** What counts now has to be a revision, though there may be nothing to put up. */
  leavesRevision?: boolean;
  /** Ends the run before its next request, by failing. */
  assertGoesOn(): void;
  tell?(progress: ConfigSyncProgress): void;
  pause?(ms: number): Promise<unknown>;
  /** Most text in a pack that goes up before all is taken up. Less in tests. */
  earlyPackBytes?: number;
}

export interface RunResult {
  /** The vault holds less than this device had seen. It was mended. */
  wasSetBack: boolean;
}

const AT_ONCE = 4;
const DAY_MS = 24 * 60 * 60_000;
const SECOND_LOOK_MS = 5000;
/** More goes up in parts, each of which counts by itself. */
const PART_BYTES = 32 * 1024 * 1024;

/** Takes up the user's changes, apart from categories that have not met what others share. */
export async function captureMet({
  ledger,
  memory,
  categories,
}: Pick<RunOptions, 'ledger' | 'memory' | 'categories'>): Promise<void> {
  const met = memory.get('met') ?? [];
  await ledger.capture(categories.filter((category) => met.includes(category)));
}

/**
 * Brings this device and the vault to the same state. May be cut off anywhere: what is written
 * before its head is ignored by everybody, and the next run does it again.
 */
export async function synchronise(options: RunOptions): Promise<RunResult> {
  const { ledger, settler, memory, categories, vault, folder, assertGoesOn, tell } = options;
  const requests = folder.requests;
  tell?.({ phase: 'capture' });
  await captureMet(options);

  const unread = new Set<string>();
  let reading = await receive(options, unread);
  const early = new EarlyPacks({
    async putPack(...pack) {
      assertGoesOn();
      return vault.putPack(...pack);
    },
    maxBytes: PART_BYTES,
    ...(options.earlyPackBytes && { packBytes: options.earlyPackBytes }),
  });
  const met = memory.get('met') ?? [];
  const newcomers = categories.filter((category) => !met.includes(category));
  if (newcomers.length > 0) {
    await ledger.capture(newcomers, true, (...begun) => early.add(...begun));
    memory.set('met', [...met, ...newcomers]);
  }
  tell?.({ phase: 'apply' });
  await settler.settle(categories);
  await ledger.clearLeftBehind(categories);

  const isLess = () =>
    vault.isSetBack(reading) || ledger.isMissingSome(categories, isListedIn(reading));
  let wasSetBack = false;
  if (isLess()) {
    await (options.pause ?? pauseFor)(SECOND_LOOK_MS);
    assertGoesOn();
    unread.clear();
    reading = await receive(options, unread);
    wasSetBack = isLess();
    if (wasSetBack) await vault.keepKey();
  }
  const lost = new Set(await vault.checkPacks(reading));
  // Without them in the next head, those who have the records put them up anew.
  for (const name of unread) if (await vault.isLost(name)) lost.add(name);
  if (options.isAsked) await vault.keepKey();
  const before = reading;
  reading = await publish(options, reading, lost, early);
  vault.remember(reading);
  if (settler.hasUnsettled) await settler.settle(categories);
  if (reading !== before || Object.keys(memory.get('heads') ?? {}).length > 1) {
    tell?.({ phase: 'cleanup' });
    await vault.clear(reading, newestOf(reading), requests);
  }
  return { wasSetBack };
}

const pauseFor = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const isListedIn =
  ({ head }: Reading) =>
  (pack: string): boolean =>
    Object.hasOwn(head.packs, pack);

/** Whether one can go back to just what counts. After two devices wrote at once, nobody can yet. */
const isRevision = ({ head }: Reading): boolean =>
  head.revisions.some(
    ({ packs }) =>
      packs.length === Object.keys(head.packs).length &&
      packs.every((pack) => Object.hasOwn(head.packs, pack)),
  );

const newestOf = ({ head }: Reading) => head.revisions.at(-1)?.name;

/** Joins all that the vault has and this device has not seen. Names the packs that did not open. */
async function receive(options: RunOptions, unread = new Set<string>()): Promise<Reading> {
  const { vault, ledger, memory, categories, assertGoesOn, tell } = options;
  assertGoesOn();
  const reading = await vault.read();
  const packs = Object.entries(reading.head.packs);
  const joined = new Set(memory.get('joined')?.filter(isListedIn(reading)));
  const cameBack = new Set<ConfigSyncCategory>();

  const fetchAll = async (wanted: [string, ConfigSyncCategory][]) => {
    const total = wanted.length;
    for (let done = 0; done < total; done += AT_ONCE) {
      assertGoesOn();
      tell?.({ phase: 'download', done, total });
      const some = wanted.slice(done, done + AT_ONCE);
      const contents = await Promise.all(some.map(([name]) => vault.readPack(name)));
      for (const [index, [name, category]] of some.entries()) {
        const pack = contents[index];
        if (!pack) {
          unread.add(name);
          continue;
        }
        if (pack.size > MAX_RECORDS) {
          throw new SyncError('LIMIT_EXCEEDED', `more than ${MAX_RECORDS} records`);
        }
        const isBack = await ledger.join(name, category, pack.records, isListedIn(reading));
        if (isBack) cameBack.add(category);
        joined.add(name);
        memory.set('joined', [...joined]);
      }
    }
  };
  const ofCategories = (wanted: readonly ConfigSyncCategory[]) =>
    packs.flatMap(([name, [of]]): [string, ConfigSyncCategory][] => {
      const category = wanted.find((one) => one === of);
      return category ? [[name, category]] : [];
    });
  await fetchAll(ofCategories(categories).filter(([name]) => !joined.has(name)));
  // Deleted things had forgotten their members, which other packs may still know.
  if (cameBack.size > 0) await fetchAll(ofCategories([...cameBack]));
  return reading;
}

/**
 * Makes what an older revision says a change of today, which travels like any other. What could do
 * harm has to be allowed here before it does.
 */
export async function restore(options: RunOptions, revisionId: string): Promise<void> {
  const { ledger, settler, vault, categories, assertGoesOn } = options;
  const { head } = await vault.read();
  const revision = head.revisions.find(({ name }) => name === revisionId);
  if (!revision) throw new SyncError('NOT_FOUND', 'the vault no longer has this revision');
  const older = new Map(categories.map((category) => [category as string, new Map()]));
  for (const name of revision.packs) {
    assertGoesOn();
    const pack = await vault.readPack(name);
    if (!pack) throw new SyncError('NOT_FOUND', 'a part of this revision is lost');
    const records: Map<string, SharedRecord> | undefined = older.get(pack.category);
    for (const [key, record] of pack.records) {
      records?.set(key, join(records.get(key) ?? NEVER, record));
    }
  }
  // Whoever sees that it was too old wants to go forward to what stands here now.
  await synchronise({ ...options, leavesRevision: true });
  const wasThere = (key: string) =>
    [...older.values()].some((records) => isAlive(records.get(key) ?? NEVER));
  for (const category of categories) {
    const records = older.get(category);
    // The category may have been shared only since.
    if (records?.size) await ledger.restore(category, records, wasThere);
  }
  await settler.settle(categories);
}

/** Puts up what no listed pack holds, together with small packs, so that there are never many. */
async function publish(
  options: RunOptions,
  reading: Reading,
  lost: ReadonlySet<string>,
  early: EarlyPacks,
): Promise<Reading> {
  const { vault, ledger, memory, folder, assertGoesOn, leavesRevision } = options;
  let current = reading;
  const missing = new Set(lost);
  for (;;) {
    const { records: wanted, folded } = nextPart(options, current, missing, early);
    const isEnough = !leavesRevision || isRevision(current);
    if (wanted.length === 0 && missing.size === 0 && isEnough) return current;

    // A device that slept meanwhile may have missed that the vault was cleared.
    if (folder.now() - current.readAt > DAY_MS) {
      await early.take();
      current = await receive(options);
      continue;
    }
    const added = [...(await putPacks(options, wanted)), ...(await early.take())];
    assertGoesOn();
    const { records } = ledger.counts();
    if (records > MAX_RECORDS) {
      throw new SyncError('LIMIT_EXCEEDED', `more than ${MAX_RECORDS} records`);
    }
    const next = await vault.putHead(current, { added, folded, records });
    const isLate = next.readAt - current.readAt > DAY_MS;
    memory.set('joined', [...(memory.get('joined') ?? []), ...added.map(({ name }) => name)]);
    // Packs put up late may have been removed as rubbish before their head came.
    for (const pack of isLate ? [] : added) await ledger.published(pack.name, pack.records);
    missing.clear();
    current = isLate ? await receive(options) : next;
    if (isLate) for (const { name } of added) missing.add(name);
  }
}

/** Records that go up together, and the packs that are no longer needed then. */
interface Part {
  records: [ConfigSyncCategory, PackRecord[]][];
  folded: ReadonlySet<string>;
}

/** Chooses what goes up next of all that lies in no listed pack, or in `missing` ones. */
function nextPart(
  { ledger, memory, categories }: RunOptions,
  reading: Reading,
  missing: ReadonlySet<string>,
  early: EarlyPacks,
): Part {
  const isKept = (pack: string) => isListedIn(reading)(pack) && !missing.has(pack);
  const folded = new Set(missing);
  const records: Part['records'] = [];
  let bytes = 0;
  for (const [category, keys] of ledger.unpublished(categories, isKept)) {
    const small = foldable(reading, category, keys.length, missing, memory.get('joined') ?? []);
    const isLeft = (pack: string) => isKept(pack) && !small.has(pack);
    const all = small.size > 0 ? ledger.unpublished([category], isLeft).get(category) : keys;
    const some = ledger.statesOf(all ?? keys).filter((record) => !early.holds(record));
    const size = some.reduce((sum, { state }) => sum + state.length, 0);
    if (records.length > 0 && bytes + size > PART_BYTES) break;
    bytes += size;
    records.push([category, some]);
    for (const pack of small) folded.add(pack);
  }
  return { records, folded };
}

/** Puts records up in packs, some at a time. */
async function putPacks(
  { vault, assertGoesOn, tell }: RunOptions,
  records: Part['records'],
): Promise<Written[]> {
  const packs = records.flatMap(([category, all]) =>
    [...inPacks(all)].map((some) => ({ category, records: some })),
  );
  const added: Written[] = [];
  for (let done = 0; done < packs.length; done += AT_ONCE) {
    assertGoesOn();
    tell?.({ phase: 'upload', done, total: packs.length });
    const some = packs.slice(done, done + AT_ONCE);
    const names = await Promise.all(
      some.map(({ category, records: inPack }) => vault.putPack(category, inPack)),
    );
    added.push(...some.map((pack, index) => ({ ...pack, name: names[index] ?? '' })));
  }
  return added;
}

/** The small packs of a category, which go into the new one. */
function foldable(
  { head }: Reading,
  category: ConfigSyncCategory,
  count: number,
  missing: ReadonlySet<string>,
  joined: readonly string[],
): Set<string> {
  const packs = Object.entries(head.packs)
    .filter(([name, [of]]) => of === category && !missing.has(name) && joined.includes(name))
    .sort(([, [, a]], [, [, b]]) => a - b);
  const small = new Set<string>();
  let size = count;
  for (const [name, [, records]] of packs) {
    if (records >= 2 * size) break;
    small.add(name);
    size += records;
  }
  return small;
}
