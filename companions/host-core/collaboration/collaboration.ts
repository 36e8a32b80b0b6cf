/*
 * Lets sessions hand work to one another through stored messages and reports back how that work
 * ended. A request is checked against its idempotency key, stored as queued for the target
 * session, tied to a turn by deliver and later ended by settle, cancel, fail or one of the two
 * interrupting methods. Ends that are to reach the sender go through one function, which stores
 * the outcome, withdraws an older notice and queues a new one as a message to the sender.
 */
import * as z from 'zod';
import { stricterPermission } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { cutText } from '#shared/values';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { filledText, id, optionalText, permissionMode } from '../server/params.ts';
import type { CreateSession } from '../sessions/create.ts';
import type { SessionRow, Sessions } from '../sessions/sessions.ts';
import type { Transcript } from '../sessions/transcript.ts';
import { wasStopped } from '../sessions/turn-ends.ts';
import {
  type CollaborationMessages,
  collaborationRecord,
  type MessageRow,
  type NewMessage,
} from './messages.ts';

export interface Collaboration {
  /** Hands a queued message to the turn that begins with it. Fails with "CONFLICT" otherwise. */
  deliver(messageId: string, target: SessionRow, turnId: string): void;
  /**
   * Ends the messages that turns worked on when the program was stopped, but for the turns that go
   * on. It may still be told of another end.
   */
  interruptLeft(goingOn: ReadonlySet<string>): void;
  /** Ends what a session was to do that is about to be deleted. */
  endAll(session: number): void;
  handlers: StoreHandlers<
    | 'session.collaboration.message'
    | 'session.collaboration.spawn'
    | 'session.collaboration.send'
    | 'session.collaboration.cancel'
    | 'session.collaboration.fail'
    | 'session.collaboration.pending'
    | 'session.collaboration.settle'
  >;
}

/** How a turn's end reads for the message that it delivered. */
const STATUS_OF_TURN: Record<string, MessageRow['status']> = {
  completed: 'completed',
  error: 'failed',
  aborted: 'interrupted',
  interrupted: 'interrupted',
};

/** Longest part of a reply that is passed on; the session itself has the whole. */
const RESULT_CHARACTERS = 20_000;
const TITLE_CHARACTERS = 60;
/** A turn's last reply is looked for among so many messages. */
const REPLY_DISTANCE = 200;

const TAKEN_BACK = 'The user took it back.';

/**
 * Other statuses are final for cancel and fail; settle alone lets an interrupted message end anew.
 */
const isUnfinished = ({ status }: MessageRow) => status === 'queued' || status === 'running';

const sent = z.object({
  pluginId: id,
  sourceSessionId: id,
  sourceTurnId: optionalText,
  permissionMode: permissionMode.nullish(),
  content: filledText,
  idempotencyKey: id,
  notifyOnCompletion: z.boolean().nullish(),
});

export function createCollaboration(
  { database }: Core,
  {
    messages,
    sessions,
    transcript,
    createSession,
  }: {
    messages: CollaborationMessages;
    sessions: Sessions;
    transcript: Transcript;
    createSession: CreateSession;
  },
): Collaboration {
  const turnEnd = database.prepare<[string], { status: string; errorCode: string | null }>(
    'SELECT status, error_code AS errorCode FROM turns WHERE id = ?',
  );

  /** The message of an earlier request with the same key; the same request may come twice. */
  function repeated(request: z.output<typeof sent>, kind: string, targetId?: string) {
    const { pluginId, sourceSessionId, idempotencyKey, content } = request;
    const earlier = messages.sent(pluginId, sourceSessionId, idempotencyKey);
    if (!earlier) return undefined;
    // A spawn names no target, as its session did not exist before, so the stored one stands in
    // and the spawned flag decides: a key first used for a spawn (1) and then for a send (expects
    // 0) is a conflict.
    const target = targetId ?? earlier.targetSessionId;
    // The permission mode, the notice flag and a spawn's title or model are not compared: a repeat
    // that differs just in those gets the earlier message.
    if (
      earlier.content === content &&
      earlier.kind === kind &&
      earlier.targetSessionId === target &&
      earlier.spawned === Number(targetId === undefined)
    ) {
      return { message: collaborationRecord(earlier) };
    }
    throw new CodedError(
      'IDEMPOTENCY_CONFLICT',
      'the idempotency key was reused with different input',
    );
  }

  function post(
    request: z.output<typeof sent>,
    target: SessionRow,
    extra: Pick<NewMessage, 'kind' | 'spawned'>,
  ) {
    const { pluginId, sourceSessionId, sourceTurnId, content, idempotencyKey } = request;
    // The title is copied into the message, so the sender can still be named once its session is
    // gone. Without `spawned` in extra, insert stores 0.
    const message = messages.insert(target.number, {
      pluginId,
      sourceSessionId,
      sourceTitle: sessions.get(sourceSessionId).title,
      sourceTurnId: sourceTurnId ?? null,
      permissionMode: request.permissionMode ?? null,
      content,
      idempotencyKey,
      notifyOnCompletion: Number(request.notifyOnCompletion ?? false),
      ...extra,
    });
    return { message: collaborationRecord(message) };
  }

  /** The last thing that the agent said in a turn, and what went wrong there, in words. */
  function lastWords(target: SessionRow, turnId: string): { reply?: string; problem?: string } {
    // A session of 350 messages is read from 150 on, one of 40 from 0. A reply further back is not
    // found, and the message then ends without a result.
    const from = Math.max(0, target.messageCount - REPLY_DISTANCE);
    const said = transcript
      .read(target.number, from, target.messageCount)
      .messages.filter(
        (message) =>
          message.role === 'assistant' && message.turnId === turnId && !message.parentToolCallId,
      );
    // Blank messages are passed over, so a turn that ends on one still yields the last text before
    // it.
    const reply = said.findLast(({ content }) => content.trim());
    const problem = said.findLast(({ error }) => error)?.error?.message;
    return {
      ...(reply && { reply: cutText(reply.content, RESULT_CHARACTERS) }),
      ...(problem && { problem }),
    };
  }

  /** Tells the sender, when it asked for that, how its message ended. */
  function notify(message: MessageRow, outcome: string) {
    const sender = sessions.find(message.sourceSessionId);
    const target = sessions.find(message.targetSessionId);
    // Without both sessions there is nobody to tell or to name, and the end is stored without a
    // notice.
    if (!message.notifyOnCompletion || !sender || !target) return;
    // Sender and target change places here. The notice asks for no notice itself, so its own end
    // queues nothing and two sessions cannot go on answering each other. replyToMessageId is what
    // withdrawNotice finds it by.
    messages.insert(sender.number, {
      pluginId: message.pluginId,
      sourceSessionId: target.id,
      sourceTitle: target.title,
      kind: 'completion',
      content: [
        `Session "${target.title}" (${target.id}) has ended the ${message.kind} that you sent: ${message.status}.`,
        outcome,
      ]
        .join('\n\n')
        .trim(),
      replyToMessageId: message.id,
      permissionMode: message.permissionMode,
    });
  }

  /** `words` are for the sender, who may not know the error by its code. */
  function end(
    message: MessageRow,
    outcome: Pick<MessageRow, 'status' | 'result' | 'error'>,
    words = outcome.error ?? '',
  ) {
    messages.end(message.id, outcome);
    // Has to come before notify: both go by the same reply_to, so withdrawing afterwards would
    // cancel the notice just queued.
    messages.withdrawNotice(message.id);
    notify({ ...message, ...outcome }, words);
  }

  /** Ends a message as the turn has that works on it. False while the turn runs. */
  function endWithTurn(message: MessageRow, turnId: string): boolean {
    const turn = turnEnd.get(turnId);
    // A turn that is unknown, or whose status is not in the table, leaves the message as it is.
    const status = STATUS_OF_TURN[turn?.status ?? ''];
    if (!status) return false;
    const target = sessions.get(message.targetSessionId);
    const error = status === 'completed' ? null : (turn?.errorCode ?? null);
    const { reply, problem } = lastWords(target, turnId);
    const isStopped = wasStopped(turn?.status ?? '', turn?.errorCode);
    const reason = isStopped ? 'The user stopped it.' : problem;
    // For a turn that the user stopped after it had said "Half done", this gives "The user stopped
    // it.", a blank line and "Half done". A completed turn passes on its reply alone, even if an
    // error was noted on the way.
    const words = [status !== 'completed' && reason, reply].filter(Boolean).join('\n\n');
    end(message, { status, result: reply ?? null, error }, words);
    return true;
  }

  return {
    deliver(messageId, target, turnId) {
      const message = messages.find(messageId);
      // An unknown id fails here too, since its status is undefined. The check also keeps a
      // message from being handed to a second turn, as start itself looks at no status.
      if (message?.status !== 'queued' || message.targetSessionId !== target.id) {
        throw new CodedError('CONFLICT', 'the message does not wait for a turn of this session');
      }
      messages.start(messageId, turnId);
    },
    interruptLeft(goingOn) {
      for (const message of messages.leftRunning()) {
        // The turns' own ends must be stored before this runs: a turn that still reads as running
        // makes endWithTurn answer false, and its message stays running.
        if (message.turnId && !goingOn.has(message.turnId)) endWithTurn(message, message.turnId);
      }
    },
    endAll(session) {
      // Has to run while the session is still stored. Afterwards the join in messages.ts would
      // find no row, and no sender would hear of the end.
      for (const message of messages.unfinished(session)) {
        end(message, { status: 'interrupted', result: null, error: 'The session was deleted.' });
      }
    },

    handlers: {
      'session.collaboration.message': accept(z.object({ messageId: id }), ({ messageId }) => {
        const message = messages.find(messageId);
        return message ? { message: collaborationRecord(message) } : {};
      }),

      'session.collaboration.spawn': accept(
        sent.extend({
          providerId: optionalText,
          modelId: optionalText,
          title: optionalText,
        }),
        (request) => {
          // Must come before createSession, or a repeated request would leave a second session
          // behind.
          const earlier = repeated(request, 'task');
          if (earlier) return earlier;
          const source = sessions.get(request.sourceSessionId);
          // The new session works where its creator does, and may do no more than it.
          const target = createSession({
            title: request.title ?? cutText(request.content.split('\n')[0] ?? '', TITLE_CHARACTERS),
            mode: 'agent',
            permissionMode: stricterPermission(source.permissionMode, request.permissionMode),
            projectPath: source.projectPath ?? undefined,
            providerId: request.providerId,
            modelId: request.modelId,
          });
          // The flag marks the message as the reason for the session: repeated compares it, and
          // originOf and spawnedBy select by it.
          return post(request, target, { kind: 'task', spawned: 1 });
        },
      ),

      'session.collaboration.send': accept(
        sent.extend({ sessionId: id, kind: z.enum(['task', 'message']) }),
        (request) => {
          const { sessionId, kind } = request;
          const earlier = repeated(request, kind, sessionId);
          if (earlier) return earlier;
          if (sessionId === request.sourceSessionId) {
            throw new CodedError('INVALID_ARGUMENT', 'a session cannot write to itself');
          }
          return post(request, sessions.get(sessionId), { kind });
        },
      ),

      'session.collaboration.cancel': accept(
        z.object({
          sessionId: id,
          messageId: optionalText,
          pluginId: optionalText,
          sourceSessionId: optionalText,
        }),
        ({ sessionId, messageId, pluginId, sourceSessionId }) => {
          const target = sessions.get(sessionId);
          const named = messageId ? messages.find(messageId) : undefined;
          // Without a messageId the whole unfinished work of the session is meant, narrowed by
          // plugin and sender where given. An unknown messageId yields [undefined], which the
          // filter drops, so it ends as NOT_FOUND.
          const candidates = messageId ? [named] : messages.unfinished(target.number);
          const found = candidates.filter(
            (message) =>
              message?.targetSessionId === sessionId &&
              (!pluginId || message.pluginId === pluginId) &&
              (!sourceSessionId || message.sourceSessionId === sourceSessionId),
          ) as MessageRow[];
          if (found.length === 0) {
            throw new CodedError('NOT_FOUND', 'the session has no such message to cancel');
          }
          // A named message that has already ended is found but not cancelled: the answer then has
          // two empty lists and no error.
          const cancelled = found.filter(isUnfinished);
          for (const message of cancelled) {
            // A plugin that cancels causes no notice; without a pluginId, a sender that asked for
            // one is told that the user took the message back.
            if (pluginId) messages.end(message.id, { status: 'cancelled' });
            else end(message, { status: 'cancelled', result: null, error: TAKEN_BACK });
          }
          // No turn is stopped here. The caller gets the ids of the turns that worked on cancelled
          // messages; a message that was still queued has none and adds nothing.
          return {
            sessionId,
            messageIds: cancelled.map(({ id }) => id),
            runningTurnIds: cancelled.flatMap(({ turnId }) => turnId ?? []),
          };
        },
      ),

      'session.collaboration.fail': accept(
        z.object({ messageId: id, error: z.string(), isKnown: z.boolean().default(false) }),
        ({ messageId, error, isKnown }) => {
          const message = messages.find(messageId);
          const ends = message !== undefined && isUnfinished(message);
          // "NOT_FOUND: no such model" is told to the sender as "no such model"; the stored error
          // keeps its code.
          const words = error.replace(/^[A-Z_]+: /, '');
          if (ends) end(message, { status: 'failed', result: null, error }, words);
          // Comes after end, which may have just queued a notice: a sender that knows already is
          // spared it. This also applies when the message had ended before.
          if (isKnown) messages.withdrawNotice(messageId);
          return { ok: ends };
        },
      ),

      'session.collaboration.pending': () => ({
        messages: messages.queued().map(collaborationRecord),
      }),

      'session.collaboration.settle': accept(z.object({ turnId: id }), ({ turnId }) => {
        // Interrupted messages are taken as well, so a turn that went on and completed changes its
        // message from interrupted to completed. A cancelled one stays cancelled, however its turn
        // ends.
        const settled = messages
          .ofTurn(turnId)
          .filter(({ status }) => status === 'running' || status === 'interrupted')
          .filter((message) => endWithTurn(message, turnId));
        return { settled: settled.length };
      }),
    },
  };
}
