import { createHash } from 'node:crypto';

/** Content of a file in one short text, to tell whether two are the same. */
export const fingerprint = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

const MAX_FILES = 2000;

interface Knowledge {
  content: string;
  /** False when only a part of the file was shown. */
  whole: boolean;
}

/**
 * Which files a session's agent has read, and as what. A file may be written over only when the
 * agent knows all of what it holds now; otherwise the user's own changes would be lost.
 */
export class KnownFiles {
  readonly #sessions = new Map<string, Map<string, Knowledge>>();

  note(sessionId: string, path: string, bytes: Buffer, whole: boolean): void {
    const files = this.#sessions.get(sessionId) ?? new Map<string, Knowledge>();
    this.#sessions.set(sessionId, files);
    const content = fingerprint(bytes);
    const earlier = files.get(path);
    const knewAll = earlier?.content === content && earlier.whole;
    files.delete(path);
    files.set(path, { content, whole: whole || knewAll });
    const [oldest] = files.keys();
    if (files.size > MAX_FILES && oldest !== undefined) files.delete(oldest);
  }

  /**
   * The agent's knowledge of the file: its whole present content, an older state, or too little.
   */
  knowledge(sessionId: string, path: string, bytes: Buffer): 'current' | 'outdated' | 'partial' {
    const known = this.#sessions.get(sessionId)?.get(path);
    if (!known?.whole) return 'partial';
    return known.content === fingerprint(bytes) ? 'current' : 'outdated';
  }

  /** Whether the agent has seen another state of the file, or of a part of it. */
  hasChanged(sessionId: string, path: string, bytes: Buffer): boolean {
    const known = this.#sessions.get(sessionId)?.get(path);
    return known !== undefined && known.content !== fingerprint(bytes);
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }
}
