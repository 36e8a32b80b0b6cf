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
/**
 * What a slow disk has yet to take is lost with the page. So it is noted here, too, which is kept as
 * long as the window is.
 */
const UNWRITTEN = 'unwritten-drafts';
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

function noteUnwritten(keys: Iterable<string>): void {
  try {
    const drafts = Array.from(keys, (key) => [key, getDraft(key)]);
    sessionStorage.setItem(UNWRITTEN, JSON.stringify(drafts));
  } catch {
    // It is too much, and what was noted before is out of date.
    sessionStorage.removeItem(UNWRITTEN);
  }
}

function readUnwritten(): [string, ComposerDraft][] {
  return JSON.parse(sessionStorage.getItem(UNWRITTEN) ?? '[]');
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
function keepWriting(opened: IDBDatabase | undefined, left: readonly string[]): void {
  let database = opened;
  let seen = useDrafts.getState();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let mending: Promise<void> | undefined;
  /** Those whose last change is not on disk, with the write that is to bring it there. */
  const unwritten = new Map<string, IDBTransaction | undefined>();

  /** The browser closes the database for good when the disk is full, so it is opened anew. */
  async function mend(): Promise<void> {
    database?.close();
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    database = await openDatabase().catch(() => database);
    mending = undefined;
    put([...unwritten.keys()]);
  }
  function put(keys: readonly string[]): void {
    for (const key of keys) unwritten.set(key, undefined);
    noteUnwritten(unwritten.keys());
    if (!database || mending || keys.length === 0) return;
    const fail = () => {
      mending ??= mend();
    };
    // Whoever changes a draft must not hear of a failure here: a prompt on its way would be lost.
    try {
      const writing = writeDrafts(database, keys);
      for (const key of keys) unwritten.set(key, writing);
      writing.onabort = fail;
      writing.oncomplete = () => {
        for (const key of keys) if (unwritten.get(key) === writing) unwritten.delete(key);
        noteUnwritten(unwritten.keys());
      };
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
    put(changed);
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
  put(left);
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
  const unwritten = new Map(readUnwritten());
  let database: IDBDatabase | undefined;
  let stored = new Map<string, ComposerDraft>();
  try {
    const opened = await openDatabase();
    stored = await readAll(opened);
    database = opened;
  } catch (error) {
    // What is there must not be written over unread.
    console.warn('Drafts are kept in this window alone', error);
  }
  for (const [key, draft] of new Map([...stored, ...unwritten])) {
    // A draft written since the start is newer than the stored one.
    if (isEmptyDraft(getDraft(key)) && !isEmptyDraft(draft)) {
      useDrafts.setState({ [key]: { ...draft, ...adoptDraft(draft) } });
    }
  }
  keepWriting(database, [...unwritten.keys()]);
  takeBackUnnamed();
  followSentPrompts();
}

/** Brings back what was written before the page began, and keeps what is written from now on. */
export function restoreDrafts(): Promise<void> {
  restoring ??= restore();
  return restoring;
}
