import { dirname } from 'node:path';

/** Which instructions of folders stand in a conversation, beside those of the project itself. */
export class KnownInstructions {
  /** Folders with no further instructions to look for. */
  readonly folders = new Set([dirname('file')]);
  readonly sources = new Set<string>();
}
