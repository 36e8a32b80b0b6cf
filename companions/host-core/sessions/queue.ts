/*
 * Keeps waiting prompts in the `queued_prompts` table and answers the calls that list, add, drop
 * and reorder them. A row holds the prompt as JSON in `body`, while its rank lives in the columns
 * `priority` and `position`, so moving a prompt leaves its JSON alone. Handlers that move a prompt
 * look it up by id first, then change its rank; `record` merges both parts for the caller.
 */
import * as z from 'zod';
import type { HostMethods, QueueRecord } from '#shared/host';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { id, optionalText, permissionMode } from '../server/params.ts';
import type { Sessions } from './sessions.ts';

interface QueueRow {
  id: string;
  session: number;
  /**
   * Null for a plain prompt; among the others, the lowest goes first.
   */
  priority: number | null;
  position: number;
  body: string;
}

/**
 * Loose, so members not named here survive into the stored JSON.
 */
const entry = z.looseObject({
  id,
  sessionId: id,
  principal: z.unknown(),
  inputHash: z.string(),
  content: z.string(),
  idempotencyKey: optionalText,
  messageId: optionalText,
  sessionMessageId: optionalText,
  attachments: z.array(z.looseObject({ path: z.string(), name: z.string() })).nullish(),
  permissionMode: permissionMode.nullish(),
});

/**
 * Prompts that wait for their session. Those that were moved to the front are delivered first, in
 * the order of the moves; the others as they came, or as they were sorted since.
 */
export interface PromptQueue {
  /** False when it does not wait. */
  remove(id: string): boolean;
  handlers: StoreHandlers<Extract<keyof HostMethods, `session.queue${string}`>>;
}

export function createPromptQueue({ database, now }: Core, sessions: Sessions): PromptQueue {
  const select = 'SELECT id, session, priority, position, body FROM queued_prompts';
  // `priority IS NULL` is 0 for promoted rows and 1 for plain ones. Without it the plain ones
  // would lead, as SQLite sorts nulls first.
  const order = 'ORDER BY session, priority IS NULL, priority, position';
  const all = database.prepare<[], QueueRow>(`${select} ${order}`);
  const ofSession = database.prepare<[number], QueueRow>(`${select} WHERE session = ? ${order}`);
  const find = database.prepare<[string], QueueRow>(`${select} WHERE id = ?`);
  // The aggregate yields a row even for an empty queue, so the first prompt gets position 1; after
  // 1 and 4 comes 5.
  const insert = database.prepare(`
    INSERT INTO queued_prompts (id, session, position, body)
    SELECT @id, @session, ifnull(max(position), 0) + 1, @body
    FROM queued_prompts WHERE session = @session`);
  const take = database.prepare<[string]>('DELETE FROM queued_prompts WHERE id = ?');
  const promote = database.prepare<[number, string]>(`
    UPDATE queued_prompts SET priority =
      (SELECT ifnull(max(priority), 0) + 1 FROM queued_prompts WHERE session = ?) WHERE id = ?`);
  // The minimum covers the whole session, so the prompt leads the plain ones: with 1, 2 and 3
  // taken it gets 0. Positions may thus turn negative.
  const demote = database.prepare<[number, string]>(`
    UPDATE queued_prompts SET priority = NULL, position =
      (SELECT min(position) - 1 FROM queued_prompts WHERE session = ?) WHERE id = ?`);
  const place = database.prepare<[number, string]>(
    'UPDATE queued_prompts SET position = ? WHERE id = ?',
  );

  const record = ({ body, priority }: QueueRow): QueueRecord => ({
    ...JSON.parse(body),
    ...(priority !== null && { priority }),
  });
  const remove = (id: string) => take.run(id).changes > 0;
  const named = z.object({ id });

  const handlers: PromptQueue['handlers'] = {
    'session.queueList': accept(z.object({ sessionId: optionalText }), ({ sessionId }) => {
      if (!sessionId) return { entries: all.all().map(record) };
      return { entries: ofSession.all(sessions.get(sessionId).number).map(record) };
    }),
    'session.queuePush': accept(entry, (given) => {
      const session = sessions.get(given.sessionId);
      const known = find.get(given.id);
      // A repeated push gets the stored entry back, unchanged and in its old place.
      if (known) return { entry: record(known) };
      // `createdAt` comes last, so the host's clock overrides a value from the caller.
      const body = JSON.stringify({ ...given, createdAt: now().toISOString() });
      insert.run({ id: given.id, session: session.number, body });
      return { entry: JSON.parse(body) };
    }),
    'session.queueRemove': accept(named, ({ id }) => ({ removed: remove(id) })),
    'session.queuePrioritize': accept(named, ({ id }) => {
      const queued = find.get(id);
      if (!queued) return {};
      // Promoting again would send it behind prompts that were moved later.
      if (queued.priority === null) promote.run(queued.session, id);
      return { entry: record(find.get(id) ?? queued) };
    }),
    'session.queueDemote': accept(named, ({ id }) => {
      const queued = find.get(id);
      if (queued && queued.priority !== null) demote.run(queued.session, id);
      return { ok: queued !== undefined };
    }),
    'session.queueReorder': accept(
      named.extend({ direction: z.enum(['up', 'down']) }),
      ({ id, direction }) => {
        const queued = find.get(id);
        if (!queued || queued.priority !== null) return { moved: false };
        // Promoted rows keep a position too, but swapping with one would not change the visible
        // order.
        const plain = ofSession.all(queued.session).filter(({ priority }) => priority === null);
        const at = plain.findIndex((other) => other.id === id);
        // At either end the index misses the array, which gives undefined.
        const neighbour = plain[direction === 'up' ? at - 1 : at + 1];
        if (!neighbour) return { moved: false };
        // Both positions were read beforehand, so the swap loses neither: moving 4 up past 1
        // stores 1 here and 4 there.
        place.run(neighbour.position, id);
        place.run(queued.position, neighbour.id);
        return { moved: true };
      },
    ),
  };
  return { remove, handlers };
}
