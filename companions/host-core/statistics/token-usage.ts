/*
 * Counts the tokens that turns use, in one row per day, provider and model. `add` puts a turn on
 * top of today's row, and the history handler reads the rows back from a first day on. Both take
 * their days from `dayOf`, so writing and reading agree on where a day begins.
 */
import * as z from 'zod';
import type { TokenUsage } from '#shared/chat';
import type { TokenUsageDay } from '#shared/host';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { count, limit } from '../server/params.ts';

export const tokenUsage = z.object({
  inputTokens: count,
  outputTokens: count,
  totalTokens: count,
  cacheReadTokens: count.optional(),
  cacheWriteTokens: count.optional(),
  reasoningTokens: count.optional(),
}) satisfies z.ZodType<TokenUsage>;

export interface TokenUsageStore {
  /** Adds what a turn used to its model's figures of today. */
  add(turn: { providerId: string; modelId: string }, usage: TokenUsage): void;
  handlers: StoreHandlers<'stats.getTokenUsageHistory'>;
}

const DAYS = 90;

/** The date on the machine's own calendar. */
function dayOf(date: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  // Months count from 0, hence the 1. The padding makes the order of the texts that of the dates,
  // which `day >= ?` relies on.
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

export function createTokenUsageStore({ database, now }: Core): TokenUsageStore {
  // No columns are named, so the values must stand in the order of the table. The 1 is the first
  // turn: a row with 50 input tokens that gets 100 more ends with 150 and two turns.
  const add = database.prepare(`
    INSERT INTO token_usage VALUES (@day, @providerId, @modelId, 1, @inputTokens, @outputTokens,
      @totalTokens, @cacheReadTokens, @cacheWriteTokens, @reasoningTokens)
    ON CONFLICT DO UPDATE SET turns = turns + 1,
      input_tokens = input_tokens + excluded.input_tokens,
      output_tokens = output_tokens + excluded.output_tokens,
      total_tokens = total_tokens + excluded.total_tokens,
      cache_read_tokens = cache_read_tokens + excluded.cache_read_tokens,
      cache_write_tokens = cache_write_tokens + excluded.cache_write_tokens,
      reasoning_tokens = reasoning_tokens + excluded.reasoning_tokens`);
  const since = database.prepare<[string], TokenUsageDay>(`
    SELECT day, provider_id AS providerId, model_id AS modelId, turns,
      input_tokens AS inputTokens, output_tokens AS outputTokens, total_tokens AS totalTokens,
      cache_read_tokens AS cacheReadTokens, cache_write_tokens AS cacheWriteTokens,
      reasoning_tokens AS reasoningTokens
    FROM token_usage WHERE day >= ? ORDER BY day DESC, total_tokens DESC, provider_id, model_id`);

  return {
    add({ providerId, modelId }, usage) {
      // The zeros come first, so that counts missing from `usage` are still bound. Day and ids
      // come last and cannot be overwritten by it.
      add.run({
        cacheReadTokens: 0,
        cacheWriteTokens: 0,
        reasoningTokens: 0,
        ...usage,
        day: dayOf(now()),
        providerId,
        modelId,
      });
    },
    handlers: {
      'stats.getTokenUsageHistory': accept(
        z.object({ days: limit.max(3660).default(DAYS) }),
        ({ days }) => {
          const first = now();
          // Today is one of the days: on the 10th, 7 days start at the 4th. Values below 1 roll
          // back into earlier months. `setDate` alters the object itself, so `now` has to return a
          // new one each time.
          first.setDate(first.getDate() - days + 1);
          return { history: since.all(dayOf(first)) };
        },
      ),
    },
  };
}
