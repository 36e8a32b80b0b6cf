import type { Database } from 'better-sqlite3';
import { messageOf } from '#shared/errors';
import { isDamage, setAside } from './database/damage.ts';
import { makePrivateFile, openDatabase } from './database/open.ts';
import { createReviewKeeper, REVIEW_MIGRATIONS, type ReviewKeeper } from './tools/index.ts';

/**
 * Snapshots that take changes back, in a database of their own. A damaged one must not cost chats
 * and tools: it is set aside, and only its changes can't be taken back any more. Where the file can't be
 * had at all, snapshots last until the program ends.
 */
export function openReviews(file: string): ReviewKeeper & { close(): void } {
  let database: Database | undefined;
  let keeper: ReviewKeeper;

  function open() {
    try {
      makePrivateFile(file);
      database = openDatabase(file, REVIEW_MIGRATIONS);
    } catch (error) {
      // Only what the system or SQLite says has a code: not that another program has it open.
      if (isDamage(error) || !(error instanceof Error && 'code' in error)) throw error;
      console.error(`warning: ${file} can't be used: ${messageOf(error)}`);
      database = openDatabase(':memory:', REVIEW_MIGRATIONS);
    }
    keeper = createReviewKeeper(database);
  }

  /** Does it again with a new file when the old one turns out to be damaged. */
  function lasting<Answer>(work: () => Answer): Answer {
    try {
      return work();
    } catch (error) {
      if (!isDamage(error)) throw error;
      database?.close();
      console.error(`warning: ${file} is damaged, and now called ${setAside(file)}`);
      open();
      return work();
    }
  }

  lasting(() => database ?? open());
  return {
    keep: (snapshot) => lasting(() => keeper.keep(snapshot)),
    find: (snapshotId) => lasting(() => keeper.find(snapshotId)),
    hasLater: (snapshotId) => lasting(() => keeper.hasLater(snapshotId)),
    begin: (snapshotId) => lasting(() => keeper.begin(snapshotId)),
    giveUp: (snapshotId) => lasting(() => keeper.giveUp(snapshotId)),
    settle: (snapshotId) => lasting(() => keeper.settle(snapshotId)),
    forget: (sessionId, heir) => lasting(() => keeper.forget(sessionId, heir)),
    close: () => database?.close(),
  };
}
