/*
 * Carries one change of a file from reading to bookkeeping, inside a turn for its path, so that
 * two calls can't both start from the same old text. The caller's `text` computes the new content
 * from what was just read. After the write the agent's knowledge is noted, and for files of the
 * workspace a snapshot and review details follow.
 */
import { randomUUID } from 'node:crypto';
import { messageOf } from '#shared/errors';
import type { ToolResultDetails } from '#shared/host';
import { changedLines } from '../review/diff.ts';
import type { ReviewKeeper } from '../review/keeper.ts';
import type { Caller } from '../tool.ts';
import type { FileTurns } from './file-turns.ts';
import { fingerprint, type KnownFiles } from './known-files.ts';
import type { Place } from './places.ts';
import type { ReplaceUnchanged } from './replace.ts';
import { bytesOf, readToChange, type TextFile } from './text-file.ts';

/**
 * `text` runs within the turn and before the write, so it may refuse the change by throwing.
 */
export interface Change {
  operation: 'write' | 'edit';
  /** The new text, given the file as it is now; nothing for a file that does not exist. */
  text(earlier: TextFile | undefined): string;
}

/**
 * `changed` is false when the file holds the same bytes already; nothing is written or noted then,
 * and the details have no review.
 */
export type ChangeFile = (
  caller: Caller,
  place: Place,
  change: Change,
  signal: AbortSignal,
) => Promise<{ changed: boolean; details: ToolResultDetails }>;

/** Reads, changes and writes a file in one turn, and keeps what a rollback needs. */
export function createChangeFile(collaborators: {
  turns: FileTurns;
  known: KnownFiles;
  reviews: ReviewKeeper;
  replaceUnchanged: ReplaceUnchanged;
}): ChangeFile {
  const { turns, known, reviews, replaceUnchanged } = collaborators;

  /** The file is written by now, so a snapshot that fails must not make the call fail. */
  const keep: ReviewKeeper['keep'] = (snapshot) => {
    try {
      // The answer ends up as `reversible` in the review, so a snapshot that failed shows there as
      // false.
      return reviews.keep(snapshot);
    } catch (error) {
      console.error(`error: a change can't be taken back: ${messageOf(error)}`);
      return false;
    }
  };

  return (caller, place, { operation, text }, signal) =>
    turns.take(place.path, async () => {
      const earlier = await readToChange(place);
      const newText = text(earlier);
      const bytes = bytesOf(newText, earlier?.encoding);
      const details = { path: place.label, root: place.root, bytes: bytes.length };
      // The last point at which a stop counts: once the file is replaced, the noting and the
      // snapshot must follow.
      signal.throwIfAborted();
      // For a missing file this is undefined, so a new file is written even if it is empty.
      if (earlier?.bytes.equals(bytes)) return { changed: false, details };

      const madeFolder = await replaceUnchanged(place.path, earlier?.bytes ?? null, bytes);
      // Asked about the bytes from before the change. An edit shows the agent no more than some
      // lines, so it knows the whole new file only if it knew the whole old one or there was none.
      const knewAll = !earlier || known.knowledge(caller, place.path, earlier.bytes) === 'current';
      known.note(caller, place.path, bytes, operation === 'write' || knewAll);
      if (place.root !== 'workspace') return { changed: true, details };

      const { truncated, ...lines } = changedLines(earlier?.text ?? '', newText);
      const snapshotId = randomUUID();
      const reversible = keep({
        id: snapshotId,
        sessionId: caller.sessionId,
        messageId: caller.toolCallId,
        path: place.path,
        before: earlier?.bytes ?? null,
        after: fingerprint(bytes),
        madeFolder: madeFolder ?? null,
      });
      return {
        changed: true,
        details: {
          ...details,
          review: {
            version: 1,
            snapshotId,
            messageId: caller.toolCallId,
            path: place.label,
            operation,
            status: earlier ? 'modified' : 'added',
            state: 'active',
            ...lines,
            ...(truncated && { truncated }),
            reversible,
          },
        },
      };
    });
}
