import * as z from 'zod';
import type { TranscriptMessage, TranscriptRevision } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { count, id, optionalText } from '../server/params.ts';
import type { Compactions } from './compactions.ts';
import { transcriptMessage } from './message.ts';
import type { SessionRow, Sessions } from './sessions.ts';
import type { Transcript } from './transcript.ts';

/**
 * A prompt that is edited or sent again begins a new revision: what followed the old one is filed,
 * and can be put back. The revisions of a prompt go by the id of the first one, their root, and are
 * counted from 1. The one that stands in the transcript is kept nowhere else, so it is never stale.
 */
export interface Revisions {
  /** Files what stands from a place on, and answers the new prompt as the revision it begins. */
  makeRoom(session: SessionRow, from: CutPoint, prompt: TranscriptMessage): TranscriptMessage;
  /** Notes that a regenerated prompt was stored, and so that its revision now stands. */
  promptStored(session: SessionRow, prompt: TranscriptMessage): void;
  /** Gives a fork the revisions of the prompts that it took over. */
  copy(from: number, to: number): void;
  handlers: StoreHandlers<
    | 'session.truncateFrom'
    | 'session.saveRevision'
    | 'session.saveActiveRevision'
    | 'session.listRevisions'
    | 'session.activateRevision'
  >;
}

/** The place at which a transcript is cut: before a message, or before a position. */
export const cutPoint = z.object({
  fromMessageId: optionalText,
  truncateBefore: count.optional(),
});
export type CutPoint = z.output<typeof cutPoint>;

interface RevisionRow {
  number: number;
  /** The message that begins the revision. */
  promptId: string;
  /** Null while the revision stands in the transcript. */
  messages: string | null;
  messageCount: number;
  createdAt: string;
}

const inSession = z.object({ sessionId: id });
const ofRoot = inSession.extend({ rootUserId: id });

const isStanding = ({ messages }: RevisionRow) => messages === null;

export function createRevisions(
  { database, now }: Core,
  {
    sessions,
    transcript,
    compactions,
  }: { sessions: Sessions; transcript: Transcript; compactions: Compactions },
): Revisions {
  const all = database.prepare<[number, string], RevisionRow>(`
    SELECT number, prompt_id AS promptId, messages, message_count AS messageCount,
      created_at AS createdAt
    FROM revisions WHERE session = ? AND root_id = ? ORDER BY number`);
  const put = database.prepare(`
    INSERT INTO revisions (session, root_id, number, prompt_id, messages, message_count, created_at)
    VALUES (@session, @rootId, @number, @promptId, @messages, @messageCount, @createdAt)
    ON CONFLICT DO UPDATE SET prompt_id = excluded.prompt_id, messages = excluded.messages,
      message_count = excluded.message_count`);
  const remove = database.prepare<[number, string, number]>(
    'DELETE FROM revisions WHERE session = ? AND root_id = ? AND number = ?',
  );
  const moveUp = database.prepare<[number, string, number]>(
    'UPDATE revisions SET number = number - 1 WHERE session = ? AND root_id = ? AND number = ?',
  );
  const moveTo = database.prepare<[string, number, number, string, number]>(
    'UPDATE revisions SET root_id = ?, number = ? WHERE session = ? AND root_id = ? AND number = ?',
  );
  const copy = database.prepare<[number, number]>(`
    INSERT INTO revisions (session, root_id, number, prompt_id, messages, message_count, created_at)
    SELECT ?, root_id, number, prompt_id, messages, message_count, created_at
    FROM revisions WHERE session = ?`);
  const lastStanding = database.prepare<[number], { promptId: string }>(`
    SELECT r.prompt_id AS promptId
    FROM revisions r JOIN messages m ON m.session = r.session AND m.id = r.prompt_id
    WHERE r.session = ? AND r.messages IS NULL ORDER BY m.key DESC LIMIT 1`);

  const store = (
    session: SessionRow,
    rootId: string,
    number: number,
    promptId: string,
    filed?: readonly TranscriptMessage[],
  ) =>
    put.run({
      session: session.number,
      rootId,
      number,
      promptId,
      messages: filed ? JSON.stringify(filed) : null,
      messageCount: filed?.length ?? 0,
      createdAt: now().toISOString(),
    });

  const cut = (session: SessionRow, position: number, put: readonly TranscriptMessage[] = []) => {
    transcript.rewrite(session.number, position, put);
    compactions.prune(session.number);
  };

  function truncate(session: SessionRow, position: number): TranscriptRevision | undefined {
    const branch = transcript.tail(session.number, position);
    const [prompt] = branch;
    if (!prompt) return undefined;
    cut(session, position);
    if (prompt.role !== 'user') return undefined;
    const rootId = prompt.revisionRootId ?? prompt.id;
    const known = all.all(session.number, rootId);
    const number = known.find(isStanding)?.number ?? known.length + 1;
    store(session, rootId, number, prompt.id, branch);
    const next = Math.max(known.length, number) + 1;
    return { rootUserId: rootId, revisionCount: next, activeRevision: next };
  }

  function truncateFrom(session: SessionRow, { fromMessageId, truncateBefore }: CutPoint) {
    // A prompt that was never stored has nothing behind it either.
    const position = fromMessageId
      ? transcript.position(session.number, fromMessageId)
      : truncateBefore;
    return position === undefined ? undefined : truncate(session, position);
  }

  /** The revisions of a prompt, the wanted one of them, and the place of the one that stands. */
  function find(session: SessionRow, rootId: string, wantedNumber: number) {
    const revisions = all.all(session.number, rootId);
    const wanted = revisions.find(({ number }) => number === wantedNumber);
    if (!wanted) throw new CodedError('NOT_FOUND', `the prompt has no revision ${wantedNumber}`);
    const standing = revisions.find(isStanding);
    const position = standing && transcript.position(session.number, standing.promptId);
    if (!standing || position === undefined) {
      throw new CodedError('CONFLICT', 'the prompt is no longer part of the transcript');
    }
    return { revisions, wanted, standing, position };
  }

  /** Has a prompt and what follows it stand as this revision, of so many. */
  function stand(
    session: SessionRow,
    position: number,
    [prompt, ...rest]: readonly TranscriptMessage[],
    marks: Required<Pick<TranscriptMessage, 'revisionRootId' | 'revisionCount' | 'activeRevision'>>,
  ) {
    if (!prompt) return;
    store(session, marks.revisionRootId, marks.activeRevision, prompt.id);
    cut(session, position, [{ ...prompt, ...marks }, ...rest]);
  }

  /** Puts a filed revision where another one stands now, which is filed. */
  function activate(session: SessionRow, rootId: string, wantedNumber: number) {
    const { revisions, wanted, standing, position } = find(session, rootId, wantedNumber);
    if (!wanted.messages) return;
    const branch = transcript.tail(session.number, position);
    store(session, rootId, standing.number, standing.promptId, branch);
    stand(session, position, JSON.parse(wanted.messages), {
      revisionRootId: rootId,
      revisionCount: revisions.length,
      activeRevision: wantedNumber,
    });
  }

  /**
   * Deletes the prompt of the standing revision with its answer. Where the conversation has gone on,
   * the rest keeps standing, and its first prompt leads to the other revisions. Otherwise another
   * revision takes the place.
   */
  function deleteStanding(session: SessionRow, rootId: string, nextNumber: number) {
    const { revisions, wanted, standing, position } = find(session, rootId, nextNumber);
    const branch = transcript.tail(session.number, position);
    const next = branch.findIndex(({ role }, at) => at > 0 && role === 'user');
    if (next > 0) {
      const later = branch.slice(next);
      stand(session, position, later, {
        revisionRootId: rootId,
        revisionCount: revisions.length + takeOver(session, rootId, revisions.length, later),
        activeRevision: standing.number,
      });
      return;
    }
    if (!wanted.messages) return;
    remove.run(session.number, rootId, standing.number);
    for (const { number } of revisions.slice(standing.number)) {
      moveUp.run(session.number, rootId, number);
    }
    stand(session, position, JSON.parse(wanted.messages), {
      revisionRootId: rootId,
      revisionCount: revisions.length - 1,
      activeRevision: nextNumber > standing.number ? nextNumber - 1 : nextNumber,
    });
  }

  /**
   * Adds the filed revisions of a prompt to those of a deleted one before it: all of them go on from
   * the same place now. Answers how many there were.
   */
  function takeOver(
    session: SessionRow,
    rootId: string,
    count: number,
    [prompt]: readonly TranscriptMessage[],
  ): number {
    const ownRootId = prompt?.revisionRootId ?? prompt?.id ?? rootId;
    const own = all.all(session.number, ownRootId);
    const filed = own.filter((revision) => !isStanding(revision));
    filed.forEach(({ number }, index) => {
      moveTo.run(rootId, count + index + 1, session.number, ownRootId, number);
    });
    for (const { number } of own.filter(isStanding)) {
      remove.run(session.number, ownRootId, number);
    }
    return filed.length;
  }

  return {
    makeRoom(session, from, prompt) {
      const revision = truncateFrom(session, from);
      if (!revision) return prompt;
      const { rootUserId: revisionRootId, revisionCount, activeRevision } = revision;
      return { ...prompt, revisionRootId, revisionCount, activeRevision };
    },

    promptStored(session, { id, revisionRootId, activeRevision }) {
      if (revisionRootId && activeRevision) store(session, revisionRootId, activeRevision, id);
    },

    copy: (from, to) => copy.run(to, from),

    handlers: {
      'session.truncateFrom': accept(inSession.extend(cutPoint.shape), ({ sessionId, ...from }) => {
        const revision = truncateFrom(sessions.get(sessionId), from);
        return revision ? { revision } : {};
      }),

      'session.saveRevision': accept(
        ofRoot.extend({
          messages: z.array(transcriptMessage).min(1),
          makeActive: z.boolean().default(false),
        }),
        ({ sessionId, rootUserId, messages, makeActive }) => {
          const session = sessions.get(sessionId);
          let known = all.all(session.number, rootUserId);
          if (known.length === 0) {
            if (transcript.position(session.number, rootUserId) === undefined) {
              throw new CodedError('NOT_FOUND', `message ${rootUserId} is unknown`);
            }
            store(session, rootUserId, 1, rootUserId);
            known = all.all(session.number, rootUserId);
          }
          const number = known.length + 1;
          store(session, rootUserId, number, messages[0]?.id ?? rootUserId, messages);
          if (makeActive) activate(session, rootUserId, number);
          const standing = makeActive ? number : known.find(isStanding)?.number;
          return {
            rootUserId,
            revisionCount: number,
            activeRevision: standing ?? number,
          };
        },
      ),

      'session.saveActiveRevision': accept(inSession, ({ sessionId }) => {
        const session = sessions.get(sessionId);
        const standing = lastStanding.get(session.number);
        const root = standing && transcript.message(session.number, standing.promptId);
        return root ? { saved: { root } } : {};
      }),

      'session.listRevisions': accept(ofRoot, ({ sessionId, rootUserId }) => {
        const session = sessions.get(sessionId);
        return {
          revisions: all.all(session.number, rootUserId).map((revision) => {
            const active = isStanding(revision);
            const position = active && transcript.position(session.number, revision.promptId);
            return {
              index: revision.number,
              messageCount:
                typeof position === 'number'
                  ? session.messageCount - position
                  : revision.messageCount,
              createdAt: revision.createdAt,
              active,
            };
          }),
        };
      }),

      'session.activateRevision': accept(
        ofRoot.extend({ revisionIndex: count, deletesCurrent: z.boolean().default(false) }),
        ({ sessionId, rootUserId, revisionIndex, deletesCurrent }) => {
          const session = sessions.get(sessionId);
          sessions.requireIdle(session);
          const change = deletesCurrent ? deleteStanding : activate;
          change(session, rootUserId, revisionIndex);
          const { messageCount } = sessions.get(sessionId);
          const { messages, start } = transcript.read(session.number, 0, messageCount);
          return { messages, messageStart: start };
        },
      ),
    },
  };
}
