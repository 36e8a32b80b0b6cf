import type { TranscriptMessage } from '#shared/chat';

/** The newest state of a reply that still streams. */
export interface InflightCheckpoint {
  sessionId: string;
  turnId: string;
  message: TranscriptMessage;
}

interface Snapshot {
  /** The reply that streams. */
  messageId?: string;
  /** The newest state of the reply, until that is saved. */
  unsaved?: InflightCheckpoint;
  timer?: NodeJS.Timeout;
  /** Settles when the saves that were asked for are done. Never fails. */
  saving: Promise<void>;
}

/**
 * Has the reply that streams in each session saved now and then, so that a crash loses little of
 * it. A save that fails is made up for by the next one.
 */
export class InflightCheckpointer {
  readonly #snapshots = new Map<string, Snapshot>();
  #isDisposed = false;

  constructor(
    private readonly save: (checkpoint: InflightCheckpoint) => Promise<unknown>,
    private readonly intervalMs = 1500,
  ) {}

  /**
   * Takes replies that have a text or a thought; anything else, or one without a turn, is passed
   * over.
   */
  observe({
    sessionId,
    turnId,
    message,
  }: Omit<InflightCheckpoint, 'turnId'> & { turnId: string | undefined }): void {
    if (this.#isDisposed || !turnId || message.role !== 'assistant') return;
    if (!message.content && !message.thinking) return;
    const snapshot = this.#snapshots.get(sessionId) ?? { saving: Promise.resolve() };
    snapshot.unsaved = { sessionId, turnId, message };
    snapshot.messageId = message.id;
    snapshot.timer ??= setTimeout(() => void this.flush(sessionId), this.intervalMs);
    this.#snapshots.set(sessionId, snapshot);
  }

  /** Saves what the session has now, after a save that is under way. Never fails. */
  async flush(sessionId: string): Promise<void> {
    const snapshot = this.#snapshots.get(sessionId);
    if (!snapshot) return;
    clearTimeout(snapshot.timer);
    snapshot.timer = undefined;
    snapshot.saving = snapshot.saving.then(() => this.#saveNewest(snapshot));
    await snapshot.saving;
  }

  async flushAll(): Promise<void> {
    await Promise.all([...this.#snapshots.keys()].map((sessionId) => this.flush(sessionId)));
  }

  /** The session's reply is stored elsewhere or of no more use. */
  settle(sessionId: string): void {
    const snapshot = this.#snapshots.get(sessionId);
    if (!snapshot) return;
    clearTimeout(snapshot.timer);
    snapshot.unsaved = undefined;
    this.#snapshots.delete(sessionId);
  }

  /** The same, unless the session streams another reply by now. */
  settleIf(sessionId: string, messageId: string): void {
    if (this.#snapshots.get(sessionId)?.messageId === messageId) this.settle(sessionId);
  }

  /** Saves nothing any more. */
  dispose(): void {
    this.#isDisposed = true;
    for (const sessionId of [...this.#snapshots.keys()]) this.settle(sessionId);
  }

  async #saveNewest(snapshot: Snapshot): Promise<void> {
    const { unsaved } = snapshot;
    if (!unsaved) return;
    snapshot.unsaved = undefined;
    try {
      await this.save(unsaved);
    } catch {
      const isCurrent = this.#snapshots.get(unsaved.sessionId) === snapshot;
      if (isCurrent) snapshot.unsaved ??= unsaved;
    }
  }
}
