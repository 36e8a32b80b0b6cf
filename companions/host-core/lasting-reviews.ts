import type { Database } from 'better-sqlite3';
import { isDamage, setAside } from './database/damage.ts';
import { makePrivateFile, openDatabase } from './database/open.ts';
import { createReviewKeeper, REVIEW_MIGRATIONS, type ReviewKeeper } from './tools/index.ts';

/**
 * Snapshots that take changes back, in a database of their own. A damaged one must not cost chats
 * and tools: it is set aside, and only its changes can't be taken back any more.
 */
export function openReviews(file: string): ReviewKeeper & { close(): void } {
  let database: Database | undefined;
  let keeper: ReviewKeeper;

  function open() {
    makePrivateFile(file);
    database = openDatabase(file, REVIEW_MIGRATIONS);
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
