/*
 * Answers questions about collaborating sessions: one session's full picture, a short list of
 * sessions, and the outcome of a message. A session's own state is combined with the messages it
 * received and sent; a live run decides its status first, and the latest received message
 * otherwise. Other sessions are given as references that say whether they still exist.
 */
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { CollaborationResult, CollaborationStatus, SessionReference } from '#shared/host';
import { cutText } from '#shared/values';
import type { ProviderStore } from '../providers/providers.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { id, optionalText } from '../server/params.ts';
import type { SessionRow, Sessions } from '../sessions/sessions.ts';
import type { CollaborationMessages, MessageRow } from './messages.ts';

const EXCHANGES = 10;
const CREATED_SESSIONS = 20;
/**
 * Each of these may cost a query for its latest message, so the limit also bounds the work of one
 * list.
 */
const LISTED_SESSIONS = 100;
const PREVIEW_CHARACTERS = 200;

/**
 * Line breaks and runs of spaces shrink before the cut, so that the 200 characters go to words:
 * "fix" and "the test" on two lines become "fix the test".
 */
const preview = (text: string) => cutText(text.replace(/\s+/g, ' ').trim(), PREVIEW_CHARACTERS);

/**
 * Null or empty fields are left out. The message need not have ended: a queued one gives its
 * status without a turn or text.
 */
const resultOf = (message: MessageRow): CollaborationResult => ({
  sessionId: message.targetSessionId,
  messageId: message.id,
  status: message.status,
  ...(message.turnId && { turnId: message.turnId }),
  ...(message.result && { text: message.result }),
  ...(message.error && { error: message.error }),
});

/** Reads how sessions work together. */
export function createCollaborationOverview({
  sessions,
  messages,
  providers,
  asksUser,
}: {
  sessions: Sessions;
  messages: CollaborationMessages;
  providers: Pick<ProviderStore, 'find'>;
  /** Whether a tool of the session waits for permission. */
  asksUser(sessionId: string): boolean;
}): StoreHandlers<
  'session.collaboration.status' | 'session.collaboration.list' | 'session.collaboration.result'
> {
  // A session that is gone keeps the title stored with the message and is marked as not available.
  // Targets are passed without a title, as the messages' join yields only those still stored.
  const peer = (sessionId: string, lastKnownTitle = ''): SessionReference => {
    const session = sessions.find(sessionId);
    return {
      sessionId,
      title: session?.title ?? lastKnownTitle,
      available: session !== undefined,
    };
  };

  function statusOf(session: SessionRow, latest: MessageRow | undefined): CollaborationStatus {
    // While the session runs, its messages do not matter here. Otherwise the last one received
    // speaks for it, so a resting session may read as "completed" or "queued"; "idle" is for one
    // that received none.
    if (!sessions.isRunning(session.number)) return latest?.status ?? 'idle';
    return asksUser(session.id) ? 'waiting_permission' : 'running';
  }

  return {
    'session.collaboration.status': accept(z.object({ sessionId: id }), ({ sessionId }) => {
      const session = sessions.get(sessionId);
      const received = messages.received(session.number, EXCHANGES);
      const [latest] = received;
      const origin = messages.originOf(session.number);
      // The oldest unfinished one, be it running or queued: with message 4 running and 7 queued,
      // it is 4.
      const [current] = messages.unfinished(session.number);
      // Looked for among the ten newest received, so an older result is not shown here; the result
      // call can still name it.
      const ended = received.find(({ status }) => status !== 'queued' && status !== 'running');
      const provider = session.providerId ? providers.find(session.providerId) : undefined;
      const model = provider?.models.find((binding) => binding.id === session.modelId);
      // Falls back to the bare id when the provider or the model entry is not found, or the entry
      // has no alias.
      const modelName = model?.alias ?? session.modelId;
      // The ten newest of both directions together lie within the ten newest of each, so at most
      // 20 rows are sorted. None appears twice, since send refuses a session as its own target.
      const exchanges = [...received, ...messages.sentBy(sessionId, EXCHANGES)]
        .sort((left, right) => right.number - left.number)
        .slice(0, EXCHANGES);

      return {
        sessionId,
        title: session.title,
        status: statusOf(session, latest),
        ...(provider && { providerName: provider.name }),
        ...(modelName && { modelName }),
        ...(origin && { createdBySession: peer(origin.sourceSessionId, origin.sourceTitle) }),
        createdSessions: messages
          .spawnedBy(sessionId, CREATED_SESSIONS)
          .map((message) => peer(message.targetSessionId)),
        ...(current && {
          currentTask: {
            messageId: current.id,
            status: current.status,
            text: current.content,
            senderSession: peer(current.sourceSessionId, current.sourceTitle),
            ...(current.turnId && { turnId: current.turnId }),
          },
        }),
        recentExchanges: exchanges.map((message) => {
          const incoming = message.targetSessionId === sessionId;
          return {
            messageId: message.id,
            direction: incoming ? 'incoming' : 'outgoing',
            peer: incoming
              ? peer(message.sourceSessionId, message.sourceTitle)
              : peer(message.targetSessionId),
            preview: preview(message.content),
          };
        }),
        ...(ended && { result: resultOf(ended) }),
      };
    }),

    'session.collaboration.list': () => ({
      sessions: sessions
        .list()
        .slice(0, LISTED_SESSIONS)
        .map((session) => ({
          sessionId: session.id,
          title: session.title,
          status: statusOf(session, messages.received(session.number, 1)[0]),
          ...(session.projectPath && { projectPath: session.projectPath }),
          updatedAt: session.updatedAt,
        })),
    }),

    'session.collaboration.result': accept(
      z.object({ sessionId: id, messageId: optionalText, turnId: optionalText }),
      ({ sessionId, messageId, turnId }) => {
        const session = sessions.get(sessionId);
        // A messageId goes before a turnId; with neither, the newest received message is meant.
        const found = messageId
          ? messages.find(messageId)
          : turnId
            ? messages.ofTurn(turnId)[0]
            : messages.received(session.number, 1)[0];
        // The lookups by message and by turn reach beyond this session, so the target is compared:
        // a message that the session sent to another counts as not found.
        if (found?.targetSessionId === sessionId) return resultOf(found);
        throw new CodedError('NOT_FOUND', 'the session received no such message');
      },
    ),
  };
}
