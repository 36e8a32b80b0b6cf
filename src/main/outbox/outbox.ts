import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { TranscriptMessage } from '#shared/chat';
import { messageOf } from '#shared/errors';
import { onceReleased } from '#shared/files';
import type { HostClient } from '#shared/host';
import { record } from '#shared/values';
import { append, type Refusal } from './append.ts';

/** A transcript message on its way to host-core. */
export interface OutboxEntry {
  /** Identity of the message among those that wait: a newer entry of the same key replaces it. */
  key: string;
  sessionId: string;
  message: TranscriptMessage;
  turnId?: string;
}

/** The entry of a message, under the key that all who send it agree on. */
export function outboxEntry(
  sessionId: string,
  message: TranscriptMessage,
  turnId: string | undefined,
): OutboxEntry {
  return { key: `message:${sessionId}:${message.id}`, sessionId, message, turnId };
}

/** Asked before every message: host-core may have been started again since the last one. */
type GetHost = () => HostClient | null | undefined;

export interface OutboxOptions {
  dataDir: string;
  log(level: 'warn' | 'error', message: string, data: unknown): void;
  /**
   * Told when messages are kept in memory alone, as neither the file nor host-core can take them,
   * and when that is over.
   */
  onRisk?(isAtRisk: boolean): void;
}

const FILE_NAME = 'session-message-outbox.json';
const MAX_ENTRIES = 1024;
const FIRST_RETRY_MS = 2000;
const LAST_RETRY_MS = 30_000;

const FULL = 'session persistence outbox is full';

const WARNINGS: Record<Refusal, string> = {
  duplicate: 'session persistence flush skipped duplicate message id',
  poisoned: 'session persistence flush dropped poisoned message',
  orphaned: 'session persistence flush dropped orphaned message',
};

function storedEntry(value: unknown): OutboxEntry[] {
  const { key, sessionId, message, turnId } = record(value) ?? {};
  if (typeof key !== 'string' || typeof sessionId !== 'string' || !record(message)) return [];
  const entry: OutboxEntry = { key, sessionId, message: message as unknown as TranscriptMessage };
  return [typeof turnId === 'string' ? { ...entry, turnId } : entry];
}

/** Puts the entry in the place of the one with its key. False when there is none. */
function replace(entries: OutboxEntry[], entry: OutboxEntry): boolean {
  const place = entries.findIndex(({ key }) => key === entry.key);
  if (place < 0) return false;
  entries[place] = entry;
  return true;
}

/**
 * Brings transcript messages to host-core, one at a time and in their order, and keeps them in a
 * file until they have arrived. The file is written whole or not at all. It may still list
 * messages that host-core has already: sending one again stores it once.
 */
export class PersistenceOutbox {
  readonly #options: OutboxOptions;
  readonly #file: string;
  #queue: OutboxEntry[] = [];
  /** Messages whose place in the transcript is still to come. */
  #held: OutboxEntry[] = [];
  /** The file holds something else than all these. */
  #stale = false;
  /** The last attempt to write the file has failed. */
  #isUnwritable = false;
  #isAtRisk = false;
  readonly #loading: Promise<void>;
  #draining: Promise<void> | undefined;
  /** Entries that wait for room get it in their order, before any that come later. */
  #lastPlaced: Promise<void>;
  #lastSave: Promise<void> = Promise.resolve();
  #nextSave: Promise<void> | undefined;
  #retryTimer: NodeJS.Timeout | undefined;
  #retryDelayMs = FIRST_RETRY_MS;
  #disposed = false;
  /** How many messages host-core has taken. */
  #sent = 0;

  constructor(options: OutboxOptions) {
    this.#options = options;
    this.#file = join(options.dataDir, FILE_NAME);
    this.#loading = this.#load();
    this.#lastPlaced = this.#loading;
  }

  size(): number {
    return this.#queue.length;
  }

  /** The entries that are held back, in their order. */
  held(): readonly OutboxEntry[] {
    return this.#held;
  }

  /**
   * Keeps a message in the file without sending it: its place in the transcript is where it is
   * enqueued later. When this process dies before, the next one finds it held back.
   */
  async hold(entry: OutboxEntry): Promise<void> {
    await this.#loading;
    if (!replace(this.#held, entry)) this.#held.push(entry);
    await this.#save();
  }

  /** A message that was held back is not to come after all. */
  async letGo(key: string): Promise<void> {
    const before = this.#held.length;
    this.#letGo(key);
    if (this.#held.length < before) await this.#save();
  }

  /**
   * Returns once the entry is in the file; sending goes on by itself. Fails when the file cannot be
   * written, though the entry is then sent all the same, and when too many entries wait.
   */
  async enqueue(entry: OutboxEntry, getHost: GetHost): Promise<void> {
    const placing = this.#lastPlaced.then(() => this.#place(entry, getHost));
    this.#lastPlaced = placing.catch(() => {});
    await placing;
    try {
      await this.#save();
    } finally {
      void this.flush(getHost);
    }
  }

  /**
   * Sends what waits and returns when nothing is left, or when host-core cannot take more now. The
   * rest is tried again later. Never fails.
   */
  async flush(getHost: GetHost): Promise<void> {
    await this.#lastPlaced;
    await this.#send(getHost);
  }

  /** Forgets the messages of a deleted session, which would otherwise bring it back. */
  async dropSession(sessionId: string): Promise<void> {
    await this.#loading;
    const isOther = (entry: OutboxEntry) => entry.sessionId !== sessionId;
    if (this.#queue.every(isOther) && this.#held.every(isOther)) return;
    this.#queue = this.#queue.filter(isOther);
    this.#held = this.#held.filter(isOther);
    await this.#save();
  }

  /** Ends the retries. What waits stays in the file. */
  dispose(): void {
    this.#disposed = true;
    clearTimeout(this.#retryTimer);
  }

  #send(getHost: GetHost): Promise<void> {
    this.#draining ??= this.#drain(getHost);
    return this.#draining;
  }

  #letGo(key: string): void {
    this.#held = this.#held.filter((entry) => entry.key !== key);
  }

  async #place(entry: OutboxEntry, getHost: GetHost): Promise<void> {
    this.#letGo(entry.key);
    if (replace(this.#queue, entry)) return;
    for (let sent = -1; this.#queue.length >= MAX_ENTRIES && sent < this.#sent; ) {
      sent = this.#sent;
      await this.#send(getHost);
    }
    if (this.#queue.length >= MAX_ENTRIES) {
      const { key, sessionId } = entry;
      const size = this.#queue.length;
      this.#options.log('error', FULL, { key, sessionId, size, max: MAX_ENTRIES });
      throw new Error(FULL);
    }
    this.#queue.push(entry);
  }

  async #drain(getHost: GetHost): Promise<void> {
    await this.#loading;
    let waiting: boolean;
    do {
      waiting = !(await this.#sendAll(getHost));
      if (this.#stale) {
        await this.#save().catch((error) => {
          const message = 'session persistence outbox clear failed';
          this.#options.log('warn', message, messageOf(error));
        });
      }
    } while (!waiting && this.#queue.length > 0);
    this.#judgeRisk();
    // In the same step as the last look at the queue, so that no entry falls between two drains.
    this.#draining = undefined;
    this.#planRetry(getHost);
  }

  #judgeRisk(): void {
    const isAtRisk = this.#isUnwritable && this.#queue.length > 0;
    if (isAtRisk === this.#isAtRisk) return;
    this.#isAtRisk = isAtRisk;
    this.#options.onRisk?.(isAtRisk);
  }

  /** False when host-core could not take the first of the queue now. */
  async #sendAll(getHost: GetHost): Promise<boolean> {
    for (let head = this.#queue[0]; head; head = this.#queue[0]) {
      const host = getHost();
      if (!host?.isAvailable()) return false;
      const { key, sessionId, message, turnId } = head;
      try {
        const refusal = await append(host, { sessionId, message, turnId });
        if (refusal) this.#options.log('warn', WARNINGS[refusal.kind], { key, data: refusal.text });
      } catch (error) {
        const data = messageOf(error);
        this.#options.log('warn', 'session persistence flush paused', { key, data });
        return false;
      }
      // Another one may have taken its place meanwhile, or its session was dropped.
      if (this.#queue[0] === head) this.#queue.shift();
      this.#stale = true;
      this.#sent += 1;
    }
    return true;
  }

  #planRetry(getHost: GetHost): void {
    if (this.#queue.length === 0 && !this.#stale) {
      clearTimeout(this.#retryTimer);
      this.#retryTimer = undefined;
      this.#retryDelayMs = FIRST_RETRY_MS;
      return;
    }
    if (this.#retryTimer || this.#disposed) return;
    this.#retryTimer = setTimeout(() => {
      this.#retryTimer = undefined;
      void this.flush(getHost);
    }, this.#retryDelayMs).unref();
    this.#retryDelayMs = Math.min(this.#retryDelayMs * 2, LAST_RETRY_MS);
  }

  /** Those who ask before a write begins share it: it takes the queue as it then is. */
  #save(): Promise<void> {
    this.#nextSave ??= this.#lastSave.then(() => {
      this.#nextSave = undefined;
      return this.#write();
    });
    this.#lastSave = this.#nextSave.catch(() => {});
    return this.#nextSave;
  }

  async #write(): Promise<void> {
    this.#stale = false;
    const temporary = `${this.#file}.tmp`;
    try {
      await mkdir(this.#options.dataDir, { recursive: true });
      const held = this.#held.map((entry) => ({ ...entry, isHeld: true }));
      await writeFile(temporary, `${JSON.stringify([...this.#queue, ...held])}\n`, {
        flush: true,
      });
      await onceReleased(() => rename(temporary, this.#file));
      this.#isUnwritable = false;
    } catch (error) {
      this.#stale = true;
      this.#isUnwritable = true;
      throw error;
    }
  }

  async #load(): Promise<void> {
    try {
      const stored: unknown = JSON.parse(await readFile(this.#file, 'utf8'));
      if (!Array.isArray(stored)) return;
      const isHeld = (value: unknown) => record(value)?.isHeld === true;
      this.#queue = stored.filter((value) => !isHeld(value)).flatMap(storedEntry);
      this.#held = stored.filter(isHeld).flatMap(storedEntry);
    } catch (error) {
      if (record(error)?.code === 'ENOENT') return;
      this.#options.log('warn', 'session persistence outbox load failed', messageOf(error));
      // The next write would be the end of whatever it holds.
      await rename(this.#file, `${this.#file}.unreadable`).catch(() => {});
    }
  }
}
