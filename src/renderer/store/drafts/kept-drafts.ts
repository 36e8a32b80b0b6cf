import {
  deleteDraft,
  getDraft,
  isEmptyDraft,
  sentKey,
  sentPromptIds,
  useDrafts,
} from './drafts.ts';
import { putBeforeDraft } from './fields.ts';
import { adoptDraft } from './file-tokens.ts';
import type { ComposerDraft } from './records.ts';
import { followSentPrompts } from './sent-prompts.ts';

/*
 * Drafts outlive the page, a crash and a restart. They lie in the browser's database, of all that a
 * page has the only place whose writes can be had on disk at once.
 */
const DATABASE = 'wexa.desktop.drafts';
const DRAFTS = 'drafts';
/** The time between two writes while somebody types. */
const WRITE_DELAY_MS = 400;
/** The time until the next try when the disk is full. */
const RETRY_MS = 2000;

const outcomeOf = <Value>(request: IDBRequest<Value>) =>
  new Promise<Value>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 1);
  request.onupgradeneeded = () => request.result.createObjectStore(DRAFTS);
  return outcomeOf(request);
}

async function readAll(database: IDBDatabase): Promise<Map<string, ComposerDraft>> {
  const drafts = database.transaction(DRAFTS).objectStore(DRAFTS);
  const [keys, values] = await Promise.all([
    outcomeOf(drafts.getAllKeys()),
    outcomeOf<ComposerDraft[]>(drafts.getAll()),
  ]);
  return new Map(keys.map((key, index) => [String(key), values[index] as ComposerDraft]));
}

function writeDrafts(database: IDBDatabase, keys: Iterable<string>): IDBTransaction {
  const transaction = database.transaction(DRAFTS, 'readwrite', { durability: 'strict' });
  const drafts = transaction.objectStore(DRAFTS);
  for (const key of keys) {
    const draft = getDraft(key);
    if (isEmptyDraft(draft)) drafts.delete(key);
    else drafts.put(draft, key);
  }
  // A page that goes away takes with it what is not committed.
  transaction.commit();
  return transaction;
}

/** The prompts on their way, and where they go. */
const sentIn = (drafts: Record<string, ComposerDraft>) =>
  sentPromptIds(drafts)
    .map((id) => id + drafts[sentKey(id)]?.sent?.sessionId)
    .join();

/**
 * Writes a change at once, and further ones within moments. What comes into a draft in one piece may
 * exist nowhere else: a prompt taken back from the queue, or dictated words. When a prompt goes or
 * arrives, nothing waits: its text must not be found in two places.
 */
function keepWriting(opened: IDBDatabase): void {
  let database = opened;
  let seen = useDrafts.getState();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let mending: Promise<void> | undefined;
  /** Those whose last change is not on disk. */
  const unwritten = new Set<string>();

  /** The browser closes the database for good when the disk is full, so it is opened anew. */
  async function mend(): Promise<void> {
    database.close();
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    database = await openDatabase().catch(() => database);
    mending = undefined;
    writeUnwritten();
  }
  function writeUnwritten(): void {
    if (mending || unwritten.size === 0) return;
    const keys = [...unwritten];
    const fail = () => {
      for (const key of keys) unwritten.add(key);
      mending ??= mend();
    };
    // Whoever changes a draft must not hear of a failure here: a prompt on its way would be lost.
    try {
      writeDrafts(database, keys).onabort = fail;
      unwritten.clear();
    } catch {
      fail();
    }
  }
  /** Answers whether anything had changed. */
  const write = () => {
    const now = useDrafts.getState();
    const keys = new Set([...Object.keys(seen), ...Object.keys(now)]);
    const changed = [...keys].filter((key) => seen[key] !== now[key]);
    seen = now;
    for (const key of changed) unwritten.add(key);
    writeUnwritten();
    return changed.length > 0;
  };
  const writeFurther = () => {
    timer = write() ? setTimeout(writeFurther, WRITE_DELAY_MS) : undefined;
  };
  useDrafts.subscribe((now, before) => {
    if (sentIn(now) !== sentIn(before)) write();
    if (timer) return;
    timer = setTimeout(writeFurther, WRITE_DELAY_MS);
    // A text and its files change one after the other, and belong together.
    queueMicrotask(write);
  });
  document.addEventListener('visibilitychange', write);
  window.addEventListener('pagehide', write);
}

/** Earlier versions kept what they were sending without an id by which it could be found. */
function takeBackUnnamed(): void {
  for (const place of Object.keys(useDrafts.getState()).sort().reverse()) {
    const [prefix] = /^sending:\d+:/.exec(place) ?? [];
    if (!prefix) continue;
    putBeforeDraft(place.slice(prefix.length), getDraft(place));
    deleteDraft(place);
  }
}

let restoring: Promise<void> | undefined;

async function restore(): Promise<void> {
  if (typeof indexedDB === 'undefined') return;
  try {
    const database = await openDatabase();
    for (const [key, draft] of await readAll(database)) {
      // A draft written since the start is newer than the stored one.
      if (isEmptyDraft(getDraft(key))) {
        useDrafts.setState({ [key]: { ...draft, ...adoptDraft(draft) } });
      }
    }
    keepWriting(database);
    takeBackUnnamed();
    followSentPrompts();
  } catch (error) {
    console.warn('Drafts are not kept', error);
  }
}

/** Brings back what was written before the page began, and keeps what is written from now on. */
export function restoreDrafts(): Promise<void> {
  restoring ??= restore();
  return restoring;
}
