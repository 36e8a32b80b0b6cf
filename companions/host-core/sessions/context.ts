import * as z from 'zod';
import { inCallOrder, type TranscriptMessage } from '#shared/chat';
import { record } from '#shared/values';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { id, optionalText } from '../server/params.ts';
import type { Compactions } from './compactions.ts';
import { MAX_MESSAGES, messageKey } from './keys.ts';
import type { Sessions } from './sessions.ts';
import {
  memberOfBody,
  PAGE_CHARACTERS,
  type StoredMessage,
  type Transcript,
  wholeMessage,
} from './transcript.ts';

/** The message without what only people see: the result once more as one text, and its details. */
function asRemembered(message: TranscriptMessage): TranscriptMessage {
  const texts = record(message.toolResult)?.content;
  if (!Array.isArray(texts)) return message;
  return { ...message, content: '', toolResult: { content: texts } };
}

/** The newest of the rows that fit into one answer, oldest first. No model reads as much. */
function remembered(newestFirst: Iterable<StoredMessage>): TranscriptMessage[] {
  const messages: TranscriptMessage[] = [];
  let characters = 0;
  for (const row of newestFirst) {
    const stored = wholeMessage(row);
    const message = asRemembered(stored);
    characters += row.body.length - (stored.content.length - message.content.length);
    characters += row.replay?.length ?? 0;
    if (messages.length > 0 && characters > PAGE_CHARACTERS) break;
    messages.push(message);
  }
  return inCallOrder(messages.reverse());
}

/**
 * The rows behind those that a summary covers. It covers whole replies, but names the last call as the
 * reply made them: others may have ended after that one.
 */
const behindSummary = (messages: TranscriptMessage[]) => {
  const start = messages.findIndex(({ role }) => role !== 'tool');
  return start < 0 ? [] : messages.slice(start);
};

/** Answers what the agents of a session remember, for one that has to begin anew. */
export function createContextHandlers(
  { database }: Core,
  {
    sessions,
    transcript,
    compactions,
  }: { sessions: Sessions; transcript: Transcript; compactions: Compactions },
): StoreHandlers<'session.context'> {
  const ofMainAgent = database.prepare<[number, number], StoredMessage>(`
    SELECT body, replay FROM messages
    WHERE key >= ? AND key < ? AND ${memberOfBody('parentToolCallId')} IS NULL ORDER BY key DESC`);
  const ofCall = database.prepare<[number, number, string], StoredMessage>(`
    SELECT body, replay FROM messages
    WHERE key >= ? AND key < ? AND ${memberOfBody('parentToolCallId')} = ? ORDER BY key DESC`);
  // Few rows hold the id at all, and only those are looked into.
  const callOf = database.prepare<
    { from: number; to: number; delegationId: string },
    StoredMessage
  >(`
    SELECT body, replay FROM messages
    WHERE key >= @from AND key < @to AND instr(body, @delegationId)
      AND ${memberOfBody('$.toolResult.details.delegationId')} = @delegationId
    ORDER BY key DESC LIMIT 1`);

  /** The rows of a delegation and of those that it took up, newest first. */
  function* ofDelegation(from: number, to: number, delegationId: string): Generator<StoredMessage> {
    const seen = new Set<string>();
    for (let next: unknown = delegationId; typeof next === 'string' && !seen.has(next); ) {
      seen.add(next);
      const call = callOf.get({ from, to, delegationId: next });
      if (!call) return;
      const { id, toolArgs }: TranscriptMessage = JSON.parse(call.body);
      yield* ofCall.iterate(from, to, id);
      yield call;
      next = record(toolArgs)?.resume;
    }
  }

  return {
    'session.context': accept(
      z.object({ sessionId: id, delegationId: optionalText }),
      ({ sessionId, delegationId }) => {
        const session = sessions.find(sessionId);
        if (!session) return { messages: [] };
        const { number } = session;
        const end = messageKey(number, MAX_MESSAGES);
        if (delegationId) {
          return { messages: remembered(ofDelegation(messageKey(number, 0), end, delegationId)) };
        }
        const compaction = compactions.list(number).at(-1);
        const through = compaction?.throughMessageId;
        const covered = through ? transcript.position(number, through) : undefined;
        const start = messageKey(number, covered === undefined ? 0 : covered + 1);
        const messages = remembered(ofMainAgent.iterate(start, end));
        return covered === undefined
          ? { messages }
          : { messages: behindSummary(messages), compaction };
      },
    ),
  };
}
