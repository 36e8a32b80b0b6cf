import { CodedError, messageOf, stableCode } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { RacpError } from '#shared/racp';
import { textsIn } from '#shared/translations';
import { record } from '#shared/values';

/** The failures that have a text of their own, "errors." and the code. */
const TOLD = [
  'HOST_DISCONNECTED',
  'CAPABILITY_UNAVAILABLE',
  'REMOTE_STORAGE_UNAVAILABLE',
  'REMOTE_AUTH_FAILED',
] as const;

/** The failure as the window shows it: in the user's language, with its reason in the data. */
export function inWords(error: unknown, locale: string): unknown {
  const code = error instanceof RacpError ? error.code : stableCode(error);
  const told = TOLD.find((known) => known === code);
  if (!told) return error;
  const data = { ...record(record(error)?.data), reason: messageOf(error) };
  return new CodedError(told, textsIn(resolveLocale(locale)).text(`errors.${told}`), data);
}
