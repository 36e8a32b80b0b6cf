/*
 * Holds what the page showed and what the person said against what the store kept, and returns the
 * mismatches as text; an empty list means that none was found. The events of each life are first
 * replayed into the last known state of its messages, which is then compared with the transcript
 * from SQLite. Work still queued or running counts as a fault, so the application must have ended
 * before.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { applyMessageUpdate, type TranscriptMessage } from '#shared/chat';
import type { Life, Story } from './story.ts';

/** Events this short before a kill may not have reached the store. */
const LAST_WORDS_MS = 2500;

/**
 * Uncertain messages still count for the order, but may be missing or differ in the store.
 */
interface Shown {
  message: TranscriptMessage;
  /** The application lived on long enough to store it. */
  isCertain: boolean;
}

/** An empty reply that ended early is left out of the transcript. */
const saysNothing = ({ role, status, content, thinking, error }: TranscriptMessage) =>
  role === 'assistant' && status !== 'complete' && !content.trim() && !thinking?.trim() && !error;

/** The messages of a session as the page had them at last, in the order of their ends. */
function shownIn({ seen, killedAt = Number.POSITIVE_INFINITY }: Life, sessionId: string): Shown[] {
  // A message moves from growing to whole when it ends. A Map keeps the place of a key that is set
  // again, so a message that is reported twice takes the newer content but stays where it first
  // ended.
  const whole = new Map<string, Shown>();
  const growing = new Map<string, Shown>();
  for (const { at, envelope } of seen) {
    const { event } = envelope;
    if (envelope.sessionId !== sessionId) continue;
    // With a kill at 10000, an event at 7499 is certain and one at 7500 is not.
    const isCertain = at < killedAt - LAST_WORDS_MS;
    if (event.type === 'message_end') {
      const { message, precedingAssistant } = event;
      for (const ended of precedingAssistant ? [precedingAssistant, message] : [message]) {
        growing.delete(ended.id);
        whole.set(ended.id, { message: ended, isCertain });
      }
    } else if (event.type === 'message_update') {
      const { id } = event.message;
      const before = growing.get(id)?.message;
      const message = applyMessageUpdate(before, event);
      // An uncertain update does not replace an earlier state, as the store may hold only that
      // one: with updates at 7000 and 8000 and a kill at 10000, the state of 7000 stays.
      if (isCertain || !before) growing.set(id, { message, isCertain });
    }
  }
  return [...whole.values(), ...growing.values()].filter(({ message }) => !saysNothing(message));
}

/** Everything in the store that a story must not leave behind. */
export function faultsOf(story: Story, dataDir: string): string[] {
  const { said, lives } = story;
  const faults: string[] = [];
  const database = new SqliteDatabase(join(dataDir, 'host-core.sqlite'), { readonly: true });
  const rows = <Row>(sql: string, ...values: unknown[]) =>
    database.prepare(sql).all(...values) as Row[];

  const transcriptOf = (sessionId: string) =>
    rows<{ body: string }>(
      `SELECT body FROM messages JOIN sessions ON number = session
       WHERE sessions.id = ? ORDER BY key`,
      sessionId,
    ).map(({ body }): TranscriptMessage => JSON.parse(body));

  // A place of -1 means not found and is skipped. Places 0, 2, -1, 1 become 0 2 1, a fault because
  // 1 follows 2; equal neighbours pass.
  const expectOrder = (what: string, places: number[]) => {
    const found = places.filter((place) => place >= 0);
    if (found.some((place, index) => place < (found[index - 1] ?? 0))) {
      faults.push(`${what} are out of order: ${found.join(' ')}`);
    }
  };

  // Other roles become undefined instead of being dropped, so an index here is still a place in
  // the transcript.
  const prompts = transcriptOf(story.sessionId).map(({ role, content }) =>
    role === 'user' ? content : undefined,
  );
  for (const { content, taken } of said) {
    const times = prompts.filter((prompt) => prompt === content).length;
    if (times > 1 || (taken && times === 0)) {
      faults.push(`"${content}" stands there ${times} times`);
    }
  }
  expectOrder(
    'what was said',
    said.map(({ content }) => prompts.indexOf(content)),
  );

  const sessionIds = new Set(
    lives.flatMap(({ seen }) => seen.map(({ envelope }) => envelope.sessionId)),
  );
  for (const sessionId of sessionIds) {
    const transcript = transcriptOf(sessionId);
    const places = new Map(transcript.map(({ id }, place) => [id, place]));
    for (const life of lives) {
      const shown = shownIn(life, sessionId);
      for (const { message, isCertain } of shown) {
        // An unknown id leads to index -1 and so to undefined, which is a fault for a certain
        // message.
        const stored = transcript[places.get(message.id) ?? -1];
        // A shown plan ends with a question that the user may have answered since.
        const [certain = ''] = message.content.split(' The user decides now.');
        // Only the beginning has to match, since a reply may have grown after the last update that
        // was seen.
        if (isCertain && !stored?.content.startsWith(certain)) {
          faults.push(`${JSON.stringify(message)} is stored as ${JSON.stringify(stored)}`);
        }
      }
      expectOrder(
        'the messages that were shown',
        shown.map(({ message }) => places.get(message.id) ?? -1),
      );
    }
  }

  // The lives are joined, so a turn that ended before a kill and again after the restart is found.
  const ends = lives
    .flatMap(({ seen }) => seen)
    .filter(
      ({ envelope: { event, parentToolCallId } }) =>
        !parentToolCallId && (event.type === 'agent_end' || event.type === 'error'),
    )
    .map(({ envelope }) => envelope.turnId);
  for (const turnId of new Set(ends)) {
    const times = ends.filter((id) => id === turnId).length;
    if (times > 1) faults.push(`turn ${turnId} has ended ${times} times`);
  }

  // Each query selects rows that must not exist any more; the key only names them in the fault.
  const open = {
    turns: "SELECT * FROM turns WHERE status = 'running' OR ended_at IS NULL",
    notifications: 'SELECT turn_id FROM notifications GROUP BY turn_id HAVING count(*) > 1',
    prompts: 'SELECT * FROM queued_prompts',
    tasks: 'SELECT * FROM scheduled_runs WHERE finished_at IS NULL',
    plans: "SELECT * FROM proposals WHERE execution_state IN ('queued', 'running')",
    sessions: "SELECT * FROM sessions WHERE planning_state = 'awaiting_approval'",
  };
  for (const [name, sql] of Object.entries(open)) {
    const left = rows(sql);
    if (left.length > 0) faults.push(`${name} left behind: ${JSON.stringify(left)}`);
  }
  database.close();

  // A missing file throws here instead of adding a fault.
  const outbox = readFileSync(join(dataDir, 'session-message-outbox.json'), 'utf8').trim();
  if (outbox !== '[]') faults.push(`messages that never arrived: ${outbox}`);
  return faults;
}
