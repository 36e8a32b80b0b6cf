import type { AccountUser } from '#shared/account';
import { type JsonRecord, record } from '#shared/values';
import { AccountError } from './error.ts';

/** Line breaks would separate headers, and half a surrogate pair can't be sent. */
const BREAKS = /[\r\n\0\p{Surrogate}]/u;

export const hasBreaks = (text: string) => BREAKS.test(text);

export const invalidInput = (message: string) => new AccountError('invalid_input', message);
export const invalidResponse = (message: string) => new AccountError('invalid_response', message);

/** An id of the service. */
export const isId = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0;

export const isCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;

/** The last second of the year 9999. */
const LAST_SECOND = 253_402_300_799;

/** A moment as the service writes it: in seconds, before the year 10000. */
export const isTime = (value: unknown): value is number => isCount(value) && value <= LAST_SECOND;

/** A form as it came from the page. */
export function object(input: unknown): JsonRecord {
  const form = record(input);
  if (!form) throw invalidInput('Expected account form');
  return form;
}

/** A text of a form. */
export function field(
  input: JsonRecord,
  name: string,
  min: number,
  max: number,
  trim = true,
): string {
  const given = input[name];
  if (typeof given !== 'string' || hasBreaks(given)) throw invalidInput(`Invalid ${name}`);
  const text = trim ? given.trim() : given;
  if (text.length < min || text.length > max) throw invalidInput(`Invalid ${name} length`);
  return text;
}

export function email(input: JsonRecord): string {
  const address = field(input, 'email', 3, 50).toLowerCase();
  if (/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) return address;
  throw invalidInput('Invalid email address');
}

/** The user that the service describes. */
export function user(value: unknown): AccountUser {
  const profile = record(value);
  if (!profile || !isId(profile.id) || typeof profile.username !== 'string') {
    throw invalidResponse('Invalid account response');
  }
  const { id, username, email: address, group, quota } = profile;
  return {
    id,
    username,
    email: typeof address === 'string' ? address : '',
    group: typeof group === 'string' ? group : 'default',
    quota: typeof quota === 'number' && Number.isFinite(quota) ? quota : 0,
  };
}
