/*
 * Answers plugins that ask for ended turns and their token usage, page by page, within a window of
 * time and optionally for one session or project. A single query does the filtering and ordering;
 * the handler fills in the window, unpacks the cursor and parses the stored usage. The cursor is
 * made from the end time and id of the last turn, the same pair that the query sorts by, and the
 * two must change together.
 */
import * as z from 'zod';
import type { PluginTurn } from '#shared/host';
import type { Core } from '../core.ts';
import { present } from '../database/rows.ts';
import { readStoredJson } from '../database/stored-json.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { count, id } from '../server/params.ts';
import { tokenUsage } from '../statistics/token-usage.ts';

const DEFAULT_WINDOW_MS = 30 * 24 * 60 * 60 * 1000;
const DEFAULT_PAGE = 100;

/**
 * The row as the query returns it: usage is still JSON text, and both it and the project may be
 * null.
 */
interface StoredTurn extends Omit<PluginTurn, 'usage' | 'projectId'> {
  projectId: number | null;
  usage: string | null;
}

/** Turns that have ended, as plugins with the permission may count them. */
export function createPluginUsage({
  database,
  now,
}: Core): StoreHandlers<'plugin.usage.listTurns'> {
  // Both ends of the window are inclusive. End time and id are compared as a pair, so turns that
  // ended in the same millisecond are neither repeated nor lost between pages. A null session or
  // project switches its filter off.
  const turns = database.prepare<Record<string, string | number | null>, StoredTurn>(`
    SELECT t.id AS turnId, s.id AS sessionId, s.title AS sessionTitle, s.project AS projectId,
      t.provider_id AS providerId, t.model_id AS modelId, t.status, t.started_at AS startedAt,
      t.ended_at AS endedAt, t.usage
    FROM turns t JOIN sessions s ON s.number = t.session
    WHERE t.ended_at >= @from AND t.ended_at <= @to
      AND (t.ended_at, t.id) > (@lastEnd, @lastId)
      AND (@session IS NULL OR s.id = @session) AND (@project IS NULL OR s.project = @project)
    ORDER BY t.ended_at, t.id LIMIT @limit`);

  return {
    'plugin.usage.listTurns': accept(
      z.object({
        pluginId: id,
        fromMs: count.optional(),
        toMs: count.optional(),
        sessionId: z.string().optional(),
        projectId: z.number().int().optional(),
        cursor: z.string().optional(),
        limit: z.number().int().min(1).max(500).default(DEFAULT_PAGE),
      }),
      ({ fromMs, toMs, sessionId, projectId, cursor = '', limit }) => {
        // Without fromMs the window reaches back 30 days from its end, not from the present. The
        // start is held at 0, so a toMs of 1000000000 begins at 1970.
        const to = toMs ?? now().getTime();
        const [lastEnd = '', lastId = ''] = cursor.split('/', 2);
        const found = turns.all({
          from: new Date(fromMs ?? Math.max(0, to - DEFAULT_WINDOW_MS)).toISOString(),
          to: new Date(to).toISOString(),
          session: sessionId ?? null,
          project: projectId ?? null,
          limit,
          lastEnd,
          lastId,
        });
        // A full page may have a successor. With 200 turns and a limit of 100, the second page
        // still carries a cursor, and the third is empty and ends the listing.
        const last = found.length === limit ? found.at(-1) : undefined;
        // Usage that does not fit the schema becomes undefined, so one such turn does not fail the
        // page.
        return {
          turns: found.map(({ usage, ...turn }) => ({
            ...present(turn),
            usage: tokenUsage.safeParse(usage && readStoredJson(`usage of ${turn.turnId}`, usage))
              .data,
          })),
          ...(last && { nextCursor: `${last.endedAt}/${last.turnId}` }),
        };
      },
    ),
  };
}
