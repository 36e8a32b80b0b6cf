import { existsSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { isDamage, StoreDamagedError, setAside } from './damage.ts';
import type { GroupCommit } from './group-commit.ts';
import { makePrivateFile, openDatabase } from './open.ts';
import { salvage } from './salvage.ts';

/** Beside a store that was in use lies at least one of these. */
const TRACES = ['host-core.key', 'attachments'];

/** The file that holds all records of the user, through damage and renewal. */
export interface StoreFile {
  /** Fails with a `StoreDamagedError` when the store cannot be read as it is. */
  open(): Database;
  /** The same for work that reads the open store. */
  reading<Answer>(work: () => Answer): Answer;
  /** Damage that only a request meets is remembered: the next start looks through the whole file. */
  watched(commit: GroupCommit): GroupCommit;
  /** Puts what can be read of the store into a new one, and sets the damaged file aside. */
  renew(): void;
}

export function storeFile(dataDir: string): StoreFile {
  const file = join(dataDir, 'host-core.sqlite');
  const renewed = `${file}.new`;
  const suspicion = `${file}.suspect`;

  const wasEmptied = () =>
    statSync(file, { throwIfNoEntry: false })?.size === 0 &&
    TRACES.some((name) => existsSync(join(dataDir, name)));

  function reading<Answer>(work: () => Answer): Answer {
    try {
      return work();
    } catch (error) {
      throw isDamage(error) ? new StoreDamagedError(file, error) : error;
    }
  }

  function check(database: Database) {
    if (!existsSync(suspicion)) return;
    const finding = reading(() => database.pragma('quick_check(1)', { simple: true }));
    if (finding !== 'ok') throw new StoreDamagedError(file, 'parts of it cannot be read');
    rmSync(suspicion);
  }

  return {
    reading,
    open() {
      // A renewal that was cut off in the middle of its last step.
      if (!existsSync(file) && existsSync(renewed)) renameSync(renewed, file);
      if (wasEmptied()) throw new StoreDamagedError(file, 'it is empty');
      makePrivateFile(file);
      const database = reading(() => openDatabase(file));
      check(database);
      return database;
    },
    watched: (commit) => (pieces) => {
      const outcomes = commit(pieces);
      if (outcomes.some((outcome) => 'error' in outcome && isDamage(outcome.error))) {
        makePrivateFile(suspicion);
      }
      return outcomes;
    },
    renew() {
      // When only the last step of an earlier renewal has failed, nothing but its result is left.
      if (existsSync(file) || !existsSync(renewed)) {
        rmSync(renewed, { force: true });
        salvage(file, renewed);
        setAside(file);
      }
      renameSync(renewed, file);
      rmSync(suspicion, { force: true });
    },
  };
}
