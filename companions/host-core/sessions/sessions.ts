import type { PermissionMode, PlanningState, SessionMode, SessionRecord } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { Core } from '../core.ts';
import { type Present, present } from '../database/rows.ts';
import type { Indexing } from '../search/indexing.ts';
import { messageKey, titleKey } from './keys.ts';

export interface SessionRow {
  /** The session's key in other tables. */
  number: number;
  id: string;
  title: string;
  projectId: string | null;
  projectPath: string | null;
  projectName: string | null;
  mode: SessionMode;
  permissionMode: PermissionMode;
  planningState: PlanningState;
  providerId: string | null;
  modelId: string | null;
  thinkingLevel: SessionRecord['thinkingLevel'] | null;
  source: string;
  messageCount: number;
  createdAt: string;
  updatedAt: string;
}

/** The columns that a caller sets; the rest belongs to the transcript. */
export type SessionFields = Pick<
  SessionRow,
  'title' | 'mode' | 'permissionMode' | 'planningState' | 'providerId' | 'modelId' | 'thinkingLevel'
> & { project: number | null };

/** The facts about a deleted session that others still need. */
export interface RemovedSession {
  id: string;
  number: number;
  /** The number of the session that it and its forks go back to. */
  family: number;
}

/** The rows of all sessions. Titles and project names are kept findable here. */
export interface Sessions {
  find(id: string): SessionRow | undefined;
  /** Fails with "SESSION_NOT_FOUND". */
  get(id: string): SessionRow;
  byNumber(number: number): SessionRow | undefined;
  /** Newest change first; with ids, only those of them that there are. */
  list(ids?: readonly string[]): SessionRow[];
  /** A part of the sessions with these numbers, newest change first. */
  page(numbers: readonly number[], offset: number, limit: number): SessionRow[];
  insert(
    session: SessionFields & Pick<SessionRow, 'id' | 'source' | 'createdAt' | 'updatedAt'>,
  ): SessionRow;
  change(number: number, fields: Partial<SessionFields>): void;
  /** Lets the sessions in some folders be found by the new name of their project. */
  takeNamesOf(folderKeys: readonly string[]): void;
  /** Takes the session away with everything that belongs to it. */
  remove(number: number): void;
  /** Notes that one session began as a copy of the other. */
  noteFork(fork: number, source: number): void;
  /** Told of every session that is about to be taken away, within the transaction that does it. */
  onRemoved(listener: (session: RemovedSession) => void): void;
  /** The oldest fork that is left of a removed session. It names the same files and changes. */
  heirOf(gone: RemovedSession): string | undefined;
  /** The sessions whose files and changes a fork may name: the reverse of `heirOf`. */
  originsOf(session: SessionRow): string[];
  isRunning(number: number): boolean;
  /** Fails with "CONFLICT" while a turn of the session runs. */
  requireIdle(session: SessionRow): void;
}

const COLUMNS = {
  title: 'title',
  project: 'project',
  mode: 'mode',
  permissionMode: 'permission_mode',
  planningState: 'planning_state',
  providerId: 'provider_id',
  modelId: 'model_id',
  thinkingLevel: 'thinking_level',
} satisfies Record<keyof SessionFields, string>;

const SELECT = `
  SELECT s.number, s.id, s.title, CAST(s.project AS TEXT) AS projectId, p.path AS projectPath,
    COALESCE(g.name, p.name) AS projectName, s.mode, s.permission_mode AS permissionMode, s.planning_state AS planningState,
    s.provider_id AS providerId, s.model_id AS modelId, s.thinking_level AS thinkingLevel,
    s.source, s.message_count AS messageCount, s.created_at AS createdAt, s.updated_at AS updatedAt
  FROM sessions s LEFT JOIN projects p ON p.id = s.project
    LEFT JOIN project_group_roots r ON r.key = p.key LEFT JOIN project_groups g ON g.id = r.group_id`;

export function createSessions({ database }: Core, indexing: Indexing): Sessions {
  const byId = database.prepare<[string], SessionRow>(`${SELECT} WHERE s.id = ?`);
  const byNumber = database.prepare<[number], SessionRow>(`${SELECT} WHERE s.number = ?`);
  const newestFirst = 'ORDER BY s.updated_at DESC, s.id';
  const all = database.prepare<[], SessionRow>(`${SELECT} ${newestFirst}`);
  const named = database.prepare<[string], SessionRow>(
    `${SELECT} WHERE s.id IN (SELECT value FROM json_each(?)) ${newestFirst}`,
  );
  const page = database.prepare<[string, number, number], SessionRow>(
    `${SELECT} WHERE s.number IN (
      SELECT s.number FROM sessions s WHERE s.number IN (SELECT value FROM json_each(?))
      ${newestFirst} LIMIT ? OFFSET ?
    ) ${newestFirst}`,
  );
  const inFolders = database.prepare<[string], SessionRow>(
    `${SELECT} WHERE p.key IN (SELECT value FROM json_each(?))`,
  );
  const insert = database.prepare(`
    INSERT INTO sessions (id, title, project, mode, permission_mode, planning_state, provider_id,
      model_id, thinking_level, source, created_at, updated_at)
    VALUES (@id, @title, @project, @mode, @permissionMode, @planningState, @providerId,
      @modelId, @thinkingLevel, @source, @createdAt, @updatedAt)`);
  const removalListeners: ((session: RemovedSession) => void)[] = [];
  const removeMessages = database.prepare<[number, number]>(
    'DELETE FROM messages WHERE key >= ? AND key < ?',
  );
  const remove = database.prepare<[number]>('DELETE FROM sessions WHERE number = ?');
  // Its messages can't tell: they may all be edited or deleted, here and there.
  const family = database
    .prepare<[number], number>('SELECT COALESCE(family, number) FROM sessions WHERE number = ?')
    .pluck();
  const setFamily = database.prepare<[number, number]>(
    'UPDATE sessions SET family = ? WHERE number = ?',
  );
  const heir = database
    .prepare<RemovedSession, string>(`
      SELECT id FROM sessions WHERE family = @family AND number > @number ORDER BY number LIMIT 1`)
    .pluck();
  const origins = database
    .prepare<Omit<RemovedSession, 'id'>, string>(`
      SELECT id FROM sessions WHERE (number = @family OR family = @family) AND number < @number
      ORDER BY number`)
    .pluck();
  const running = database.prepare<[number]>(
    "SELECT 1 FROM turns WHERE session = ? AND status = 'running' LIMIT 1",
  );

  const familyOf = (number: number) => family.get(number) ?? number;
  const find = (id: string) => byId.get(id);
  const get = (id: string) => {
    const session = find(id);
    if (session) return session;
    throw new CodedError('SESSION_NOT_FOUND', `session ${id} is unknown`);
  };
  const isRunning = (number: number) => running.get(number) !== undefined;
  const indexTitle = (session: SessionRow | undefined) => {
    if (!session) return;
    indexing.put(titleKey(session.number), `${session.title}\n${session.projectName ?? ''}`);
  };

  return {
    find,
    get,
    byNumber: (number) => byNumber.get(number),
    page: (numbers, offset, limit) => page.all(JSON.stringify(numbers), limit, offset),
    list: (ids) => (ids ? named.all(JSON.stringify(ids)) : all.all()),
    insert(session) {
      insert.run(session);
      const row = get(session.id);
      indexTitle(row);
      return row;
    },
    change(number, fields) {
      const names = (Object.keys(COLUMNS) as (keyof SessionFields)[]).filter(
        (name) => fields[name] !== undefined,
      );
      if (names.length === 0) return;
      const columns = names.map((name) => `${COLUMNS[name]} = @${name}`).join(', ');
      database
        .prepare(`UPDATE sessions SET ${columns} WHERE number = @number`)
        .run({ ...fields, number });
      if (fields.title !== undefined || fields.project !== undefined) {
        indexTitle(byNumber.get(number));
      }
    },
    takeNamesOf(folderKeys) {
      for (const session of inFolders.all(JSON.stringify(folderKeys))) indexTitle(session);
    },
    remove(number) {
      const [from, to] = [messageKey(number, 0), messageKey(number + 1, 0)];
      const { id } = byNumber.get(number) ?? {};
      if (id === undefined) return;
      for (const listener of removalListeners) listener({ id, number, family: familyOf(number) });
      indexing.remove(from, to);
      removeMessages.run(from, to);
      remove.run(number);
    },
    noteFork: (fork, source) => void setFamily.run(familyOf(source), fork),
    onRemoved: (listener) => void removalListeners.push(listener),
    heirOf: (gone) => heir.get(gone),
    originsOf: ({ number }) => origins.all({ number, family: familyOf(number) }),
    isRunning,
    requireIdle(session) {
      if (!isRunning(session.number)) return;
      throw new CodedError('CONFLICT', 'the session runs a turn; stop it first');
    },
  };
}

/** The session as callers see it. */
export function sessionRecord({
  number: _number,
  projectName: _projectName,
  ...row
}: SessionRow): Present<Omit<SessionRow, 'number' | 'projectName'>> {
  return present(row);
}
