import { rm, rmdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pathIsWithin } from '#node/files';
import { CodedError } from '#shared/errors';
import { onceReleased } from '#shared/files';
import type { HostMethods } from '#shared/host';
import type { FileChanges } from '../../sessions/file-changes.ts';
import type { FileTurns } from '../files/file-turns.ts';
import { fingerprint } from '../files/known-files.ts';
import { realPlace } from '../files/places.ts';
import { contentOf, isSameContent, type ReplaceUnchanged } from '../files/replace.ts';
import type { ReviewKeeper, Snapshot } from './keeper.ts';

type RollbackStatus = ReturnType<HostMethods['review.rollback']>['status'];

/** Removes the folders that a change made for its file, as far as nothing else came into them. */
async function removeEmptyFolders(from: string, upTo: string) {
  for (let folder = from; pathIsWithin(upTo, folder); folder = dirname(folder)) {
    try {
      await rmdir(folder);
    } catch {
      return;
    }
  }
}

/** Whoever keeps the file open may be about to write to it. */
async function removeUnchanged(path: string, content: Buffer) {
  if (!isSameContent(content, await contentOf(path))) {
    throw new CodedError('CONFLICT', `${path} was changed at this very moment`);
  }
  await rm(path);
}

async function putBack(
  snapshot: Snapshot,
  reviews: ReviewKeeper,
  replaceUnchanged: ReplaceUnchanged,
): Promise<RollbackStatus> {
  const { id, path, before, after, madeFolder, rollback } = snapshot;
  // A link that came onto the way since would lead the old content elsewhere.
  if ((await realPlace(path)) !== path) return 'conflict';
  const content = await contentOf(path);
  // This program was started anew just after it had put the file back.
  if (rollback === 'begun' && isSameContent(before, content)) return 'rolledBack';
  // It may well be as it was before the change, but in another branch, and come back with its own.
  if (!content || fingerprint(content) !== after) return 'conflict';
  // What a later change has led back to is that one's to take back, or its own past would be lost.
  if (reviews.hasLater(id)) return 'conflict';
  reviews.begin(id);
  try {
    if (before) await replaceUnchanged(path, content, before);
    else await onceReleased(() => removeUnchanged(path, content));
  } catch (error) {
    reviews.giveUp(id);
    if (error instanceof CodedError) return 'conflict';
    throw error;
  }
  if (!before && madeFolder) await removeEmptyFolders(dirname(path), madeFolder);
  return 'rolledBack';
}

/** Takes back one change of a file, provided that the file is still as the change left it. */
export function createRollback(collaborators: {
  reviews: ReviewKeeper;
  turns: FileTurns;
  replaceUnchanged: ReplaceUnchanged;
  fileChanges: FileChanges;
}) {
  const { reviews, turns, replaceUnchanged, fileChanges } = collaborators;

  /** The snapshot of a change that the session made, or took over as a fork. */
  function find(sessionId: string, snapshotId: string): Snapshot | undefined {
    const snapshot = reviews.find(snapshotId);
    const isKnown =
      snapshot?.sessionId === sessionId ||
      (snapshot && fileChanges.showsChange(sessionId, snapshot.messageId, snapshotId));
    return isKnown ? snapshot : undefined;
  }

  return async (sessionId: string, snapshotId: string): Promise<{ status: RollbackStatus }> => {
    const path = find(sessionId, snapshotId)?.path;
    if (path === undefined) return { status: 'unavailable' };
    return turns.take(path, async () => {
      // Another rollback may have had its turn meanwhile.
      const snapshot = find(sessionId, snapshotId);
      if (!snapshot) return { status: 'unavailable' };
      const status =
        snapshot.rollback === 'done'
          ? 'alreadyRolledBack'
          : await putBack(snapshot, reviews, replaceUnchanged);
      if (status === 'rolledBack') reviews.settle(snapshotId);
      // The change may have been taken back in another session, which has a row of its own.
      if (status !== 'conflict') fileChanges.markRolledBack(sessionId, snapshot.messageId);
      return { status };
    });
  };
}
