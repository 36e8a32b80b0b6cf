import { createHash } from 'node:crypto';
import type { Caller } from '../tool.ts';

/** Content of a file in one short text, to tell whether two are the same. */
export const fingerprint = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

const MAX_FILES = 2000;

interface Knowledge {
  content: string;
  /** False when only a part of the file was shown. */
  whole: boolean;
}

/** Who has read a file. Each agent of a session has a memory of its own, and a new one after a summary. */
type Reader = Pick<Caller, 'sessionId' | 'memory'>;

const keyOf = ({ memory = '' }: Reader, path: string) => `${memory} ${path}`;

/**
 * Which files the agents have read, and as what. A file may be written over only when the agent knows
 * all of what it holds now; otherwise the changes of the user or of another agent would be lost.
 */
export class KnownFiles {
  readonly #sessions = new Map<string, Map<string, Knowledge>>();

  note(reader: Reader, path: string, bytes: Buffer, whole: boolean): void {
    const files = this.#sessions.get(reader.sessionId) ?? new Map<string, Knowledge>();
    this.#sessions.set(reader.sessionId, files);
    const key = keyOf(reader, path);
    const content = fingerprint(bytes);
    const earlier = files.get(key);
    const knewAll = earlier?.content === content && earlier.whole;
    files.delete(key);
    files.set(key, { content, whole: whole || knewAll });
    const [oldest] = files.keys();
    if (files.size > MAX_FILES && oldest !== undefined) files.delete(oldest);
  }

  /**
   * The agent's knowledge of the file: its whole present content, an older state, or too little.
   */
  knowledge(reader: Reader, path: string, bytes: Buffer): 'current' | 'outdated' | 'partial' {
    const known = this.#known(reader, path);
    if (!known?.whole) return 'partial';
    return known.content === fingerprint(bytes) ? 'current' : 'outdated';
  }

  /** Whether the agent has seen another state of the file, or of a part of it. */
  hasChanged(reader: Reader, path: string, bytes: Buffer): boolean {
    const known = this.#known(reader, path);
    return known !== undefined && known.content !== fingerprint(bytes);
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  #known(reader: Reader, path: string): Knowledge | undefined {
    return this.#sessions.get(reader.sessionId)?.get(keyOf(reader, path));
  }
}
