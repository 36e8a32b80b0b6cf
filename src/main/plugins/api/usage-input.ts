/*
 * Checks what a plugin passes when it asks for usage turns, and makes a `UsageQuery` of it.
 * `field` tests one value at a time and throws at the first bad one, so the order of the calls
 * decides which error a plugin sees: the two times, then their window, then the rest.
 */
import { CodedError } from '#shared/errors';
import type { UsageQuery } from '#shared/host';
import { record } from '#shared/values';
import { isGiven } from './session-input.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const PLUGIN_USAGE_DEFAULT_WINDOW_MS = 30 * DAY_MS;
const PLUGIN_USAGE_MAX_WINDOW_MS = 365 * DAY_MS;
const MAX_PAGE = 500;

const isWhole = (value: unknown): value is number => Number.isInteger(value);
const isFilled = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';

/** Fails with the first thing that is wrong; what nobody knows of is left out. */
export function normalizePluginUsageListTurnsInput(given: unknown, now = Date.now()): UsageQuery {
  const invalid = (message: string) => new CodedError('INVALID_PARAMS', message);
  const input = isGiven(given) ? record(given) : {};
  if (!input) throw invalid('usage input must be an object');

  /** One field, when there is any; `must` ends the sentence that refuses another value. */
  function field<Value>(
    name: keyof UsageQuery,
    test: (value: unknown) => value is Value,
    must: string,
  ) {
    const value = input?.[name];
    if (!isGiven(value)) return undefined;
    if (test(value)) return value;
    throw invalid(`${name} must be ${must}`);
  }
  const isTime = (value: unknown): value is number => isWhole(value) && value >= 0;
  const isPage = (value: unknown): value is number =>
    isWhole(value) && value >= 1 && value <= MAX_PAGE;

  const fromMs = field('fromMs', isTime, 'a non-negative integer');
  const toMs = field('toMs', isTime, 'a non-negative integer');
  // Missing ends are filled in only to measure the window. With just `toMs` it is 30 days long and
  // passes; with just a `fromMs` of 400 days ago it runs to now and is refused, as is one that
  // lies in the future.
  const end = toMs ?? now;
  const length = end - (fromMs ?? end - PLUGIN_USAGE_DEFAULT_WINDOW_MS);
  if (length < 0) throw invalid('toMs must be >= fromMs');
  if (length > PLUGIN_USAGE_MAX_WINDOW_MS) throw invalid('usage window must span at most 365 days');

  // The times go out as given, undefined when absent, without the defaults used above. An empty
  // cursor also becomes undefined, so it means the same as none.
  return {
    fromMs,
    toMs,
    sessionId: field('sessionId', isFilled, 'a non-empty string'),
    projectId: field('projectId', isWhole, 'an integer'),
    cursor: field('cursor', (value) => typeof value === 'string', 'a string') || undefined,
    limit: field('limit', isPage, `an integer between 1 and ${MAX_PAGE}`),
  };
}
