import { dirname } from 'node:path';

/** Which instructions of folders stand in a conversation, beside those of the project itself. */
export class KnownInstructions {
  /** Where nothing is left to look for. */
  readonly folders = new Set([dirname('file')]);
  readonly sources = new Set<string>();
}
