import type { Database } from 'better-sqlite3';

export type Outcome<Value> = { value: Value } | { error: unknown };

/**
 * Runs pieces of work in one transaction and answers once they are on disk together. Each stands
 * for itself: one that throws takes back only its own writes, and when the whole cannot be
 * committed, every piece is tried again alone.
 */
export type GroupCommit = <Value>(pieces: readonly (() => Value)[]) => Outcome<Value>[];

export function createGroupCommit(database: Database): GroupCommit {
  const begin = database.prepare('BEGIN');
  const commit = database.prepare('COMMIT');
  const rollback = database.prepare('ROLLBACK');
  const mark = database.prepare('SAVEPOINT piece');
  const release = database.prepare('RELEASE piece');
  const takeBack = database.prepare('ROLLBACK TO piece');

  function attempt<Value>(piece: () => Value): Outcome<Value> {
    mark.run();
    let outcome: Outcome<Value>;
    try {
      outcome = { value: piece() };
    } catch (error) {
      // Some failures, a full disk among them, end the transaction by themselves.
      if (!database.inTransaction) throw error;
      takeBack.run();
      outcome = { error };
    }
    release.run();
    return outcome;
  }

  return function together<Value>(pieces: readonly (() => Value)[]): Outcome<Value>[] {
    const [only] = pieces;
    try {
      begin.run();
      // One that is alone takes back everything when it fails, and so needs no mark.
      const outcomes = pieces.length === 1 && only ? [{ value: only() }] : pieces.map(attempt);
      commit.run();
      return outcomes;
    } catch (error) {
      if (database.inTransaction) rollback.run();
      return pieces.length === 1 ? [{ error }] : pieces.flatMap((piece) => together([piece]));
    }
  };
}
