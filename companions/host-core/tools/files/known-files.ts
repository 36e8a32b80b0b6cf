import { createHash } from 'node:crypto';

/** Content of a file in one short text, to tell whether two are the same. */
export const fingerprint = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

const MAX_FILES = 2000;

/**
 * Which files a session's agent has read, and as what. A file may be written over only when the
 * agent knows all of what it holds now; otherwise the user's own changes would be lost.
 */
export class KnownFiles {
  readonly #sessions = new Map<string, Map<string, { content: string; whole: boolean }>>();

  note(sessionId: string, path: string, bytes: Buffer, whole: boolean): void {
    const files = this.#sessions.get(sessionId) ?? new Map();
    this.#sessions.set(sessionId, files);
    const content = fingerprint(bytes);
    const earlier = files.get(path);
    files.delete(path);
    files.set(path, { content, whole: whole || (earlier?.whole && earlier.content === content) });
    if (files.size > MAX_FILES) files.delete(files.keys().next().value);
  }

  /** What the agent knows of the file: all that it holds, an older state, or too little. */
  knowledge(sessionId: string, path: string, bytes: Buffer): 'current' | 'outdated' | 'partial' {
    const known = this.#sessions.get(sessionId)?.get(path);
    if (!known?.whole) return 'partial';
    return known.content === fingerprint(bytes) ? 'current' : 'outdated';
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }
}
