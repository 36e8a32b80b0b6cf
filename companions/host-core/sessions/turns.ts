import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { addUsage, type TokenUsage, type TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { TurnStatus } from '#shared/host';
import type { Collaboration } from '../collaboration/collaboration.ts';
import type { Core } from '../core.ts';
import { leftRunning } from '../database/left-running.ts';
import type { Inbox } from '../inbox/notifications.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { filledText, id, optionalText } from '../server/params.ts';
import { type TokenUsageStore, tokenUsage } from '../statistics/token-usage.ts';
import { transcriptMessage } from './message.ts';
import type { Sessions } from './sessions.ts';
import { memberOfBody, type Transcript } from './transcript.ts';
import { wasStopped } from './turn-ends.ts';

export type TurnHandlers = StoreHandlers<
  | 'session.beginTurn'
  | 'session.endTurn'
  | 'session.saveInflightMessage'
  | 'session.recoverInflightMessages'
>;

interface TurnRow {
  id: string;
  session: number;
  providerId: string;
  modelId: string;
  /**
   * "interrupted" is a turn that was open when this program started. It may go on all the same,
   * when only this program was started anew, and is told its real end then.
   */
  status: 'running' | 'interrupted' | TurnStatus;
  snapshot: string | null;
  /** Of an open turn: what has kept it from its work, though the agent goes on. */
  errorCode: string | null;
}

export interface TurnDependencies {
  sessions: Sessions;
  transcript: Transcript;
  inbox: Inbox;
  usage: TokenUsageStore;
  collaboration: Pick<Collaboration, 'deliver'>;
  /** Told of each turn that begins. */
  began(session: number, turnId: string): void;
  /** Told of each turn that has ended. */
  ended(turnId: string): void;
  /** Told once the turns that a stopped program left open are closed, except those that go on. */
  interrupted(goingOn: ReadonlySet<string>): void;
}

/** Notes in the record of an open turn whether it lacks an answer of the user. */
export function createUnansweredNotes({ database }: Core): (turnId: string, is: boolean) => void {
  const note = database.prepare<[string | null, string]>(
    'UPDATE turns SET error_code = ? WHERE id = ? AND ended_at IS NULL',
  );
  return (turnId, isUnanswered) => note.run(isUnanswered ? 'PERMISSION_TIMEOUT' : null, turnId);
}

export function createTurnHandlers(
  { database, now }: Core,
  {
    sessions,
    transcript,
    inbox,
    usage,
    collaboration,
    began,
    ended,
    interrupted,
  }: TurnDependencies,
): TurnHandlers {
  const insert = database.prepare(`
    INSERT INTO turns (id, session, provider_id, model_id, status, started_at)
    VALUES (@id, @session, @providerId, @modelId, 'running', @startedAt)`);
  const select = `SELECT id, session, provider_id AS providerId, model_id AS modelId, status, snapshot,
    error_code AS errorCode FROM turns`;
  const find = database.prepare<[string], TurnRow>(`${select} WHERE id = ?`);
  const left = new Set(leftRunning(database, 'turns'));
  const close = database.prepare<[string, string | null, string, string]>(
    'UPDATE turns SET status = ?, error_code = ?, ended_at = ?, snapshot = NULL WHERE id = ?',
  );
  const record = database.prepare<[string, string]>('UPDATE turns SET usage = ? WHERE id = ?');
  const snapshot = database.prepare<[string, string, number]>(`
    UPDATE turns SET snapshot = ?, status = 'running'
    WHERE id = ? AND session = ? AND status IN ('running', 'interrupted')`);

  const usages = database
    .prepare<[number, string], string>(`
      SELECT ${memberOfBody('usage')} AS usage FROM messages
      WHERE session = ? AND ${memberOfBody('turnId')} = ? AND usage IS NOT NULL`)
    .pluck();
  /** Turns that were closed without a word of what they used: their replies tell. */
  const counted = new Set<string>();

  function count(turn: TurnRow, used: TokenUsage): void {
    usage.add(turn, used);
    record.run(JSON.stringify(used), turn.id);
  }

  function countReplies(turn: TurnRow): void {
    const used = usages
      .all(turn.session, turn.id)
      .map((text) => tokenUsage.safeParse(JSON.parse(text)).data)
      .reduce<TokenUsage | undefined>(addUsage, undefined);
    if (!used) return;
    count(turn, used);
    counted.add(turn.id);
  }

  /** Puts what is known of a turn's unfinished reply into the transcript. */
  function recover(turn: TurnRow): TranscriptMessage | undefined {
    const session = sessions.byNumber(turn.session);
    if (!turn.snapshot || !session) return undefined;
    const message: TranscriptMessage = { ...JSON.parse(turn.snapshot), status: 'aborted' };
    if (transcript.isFinal(turn.session, message.id)) return undefined;
    transcript.append(session.id, message, { turnId: turn.id, provisional: true });
    return { ...message, turnId: turn.id };
  }

  return {
    'session.beginTurn': accept(
      z.object({
        sessionId: id,
        providerId: filledText,
        modelId: filledText,
        sessionMessageId: optionalText,
      }),
      ({ sessionId, providerId, modelId, sessionMessageId }) => {
        const session = sessions.get(sessionId);
        if (sessions.isRunning(session.number)) {
          throw new CodedError('AGENT_BUSY', 'the session already runs a turn');
        }
        const turnId = randomUUID();
        insert.run({
          id: turnId,
          session: session.number,
          providerId,
          modelId,
          startedAt: now().toISOString(),
        });
        began(session.number, turnId);
        if (sessionMessageId) collaboration.deliver(sessionMessageId, session, turnId);
        return { turnId };
      },
    ),

    'session.endTurn': accept(
      z.object({
        turnId: id,
        status: z.enum(['completed', 'aborted', 'error']),
        errorCode: optionalText,
        createNotification: z.boolean().nullish(),
        // A provider may count in any way it likes: that must not keep the session busy.
        usage: tokenUsage.nullish().catch(undefined),
        recoverInflight: z.boolean().nullish(),
      }),
      ({ turnId, status, createNotification, usage: used, recoverInflight, ...end }) => {
        const turn = find.get(turnId);
        const session = turn && sessions.byNumber(turn.session);
        if (!session) throw new CodedError('TURN_NOT_FOUND', `turn ${turnId} is unknown`);
        if (turn.status !== 'running' && turn.status !== 'interrupted') return {};

        // The agent has said all that it could, but what it was to do is not done.
        const errorCode = (status !== 'aborted' && turn.errorCode) || end.errorCode;
        const recovered = recoverInflight ? recover(turn) : undefined;
        close.run(status, errorCode ?? null, now().toISOString(), turnId);
        if (used && !counted.has(turnId)) count(turn, used);
        ended(turnId);
        // A turn that the user has stopped is no news.
        const kind = status === 'completed' && !errorCode ? 'task.completed' : 'task.failed';
        return {
          ...(errorCode && { errorCode }),
          ...(recovered && { recovered }),
          ...(createNotification &&
            !wasStopped(status, errorCode) && {
              notification: inbox.add(session, { kind, turnId, errorCode }),
            }),
        };
      },
    ),

    'session.saveInflightMessage': accept(
      z.object({ sessionId: id, turnId: id, message: transcriptMessage }),
      ({ sessionId, turnId, message }) => {
        const session = sessions.get(sessionId);
        const { changes } = snapshot.run(JSON.stringify(message), turnId, session.number);
        // The turn goes on in the agent.
        left.delete(turnId);
        return { ok: changes > 0 };
      },
    ),

    'session.recoverInflightMessages': accept(
      z.object({ runningTurns: z.array(z.string()).default([]) }),
      ({ runningTurns }) => {
        const goingOn = new Set(runningTurns);
        const open = [...left].flatMap((id) => find.get(id) ?? []);
        const turns = open.filter(({ id, status }) => status === 'running' && !goingOn.has(id));
        const recovered = turns.filter((turn) => recover(turn) !== undefined);
        for (const turn of turns) {
          const { id: turnId, session: number } = turn;
          countReplies(turn);
          close.run('interrupted', null, now().toISOString(), turnId);
          const session = sessions.byNumber(number);
          const entry = { kind: 'task.failed', turnId, errorCode: 'TURN_INTERRUPTED' } as const;
          if (session) inbox.add(session, entry);
        }
        interrupted(goingOn);
        return { recovered: recovered.length };
      },
    ),
  };
}
