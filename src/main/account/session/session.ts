import type { AccountUser } from '#shared/account';
import { record } from '#shared/values';
import { hasBreaks, isId } from '../checks.ts';

/** The signed-in user, with the proof for the service. */
export interface AccountSession {
  /** Empty in a session that consists of a cookie alone. */
  accessToken: string;
  /** When the token lapses, in seconds; 0 without one. */
  expiresAt: number;
  /** The service's name for a session with a token. */
  sid: string;
  /** The one pair of name and value that keeps the session. */
  cookie: string;
  user: AccountUser;
}

/** Gets the next access token. */
export const REFRESH_COOKIE = 'new_api_refresh';
/** Is the whole session by itself. */
export const SESSION_COOKIE = 'session';

/** The name of a cookie that keeps a session; nothing for every other text. */
export function cookieName(pair: string): string | undefined {
  const name = pair.slice(0, Math.max(0, pair.indexOf('=')));
  return name === REFRESH_COOKIE || name === SESSION_COOKIE ? name : undefined;
}

const isPair = (cookie: string) =>
  cookieName(cookie) !== undefined && /^[^=]+=[^;]+$/.test(cookie) && !hasBreaks(cookie);

/** Whether the credentials belong together and can be sent. */
export function areCredentials({
  accessToken,
  expiresAt,
  sid,
  cookie,
}: Omit<AccountSession, 'user'>): boolean {
  if (!isPair(cookie) || hasBreaks(accessToken) || hasBreaks(sid)) return false;
  if (!accessToken) return cookieName(cookie) === SESSION_COOKIE;
  return cookieName(cookie) === REFRESH_COOKIE && sid !== '' && expiresAt > 0;
}

/** Whether stored data is a session. */
export function validAuth(value: unknown): value is AccountSession {
  const session = record(value);
  const user = record(session?.user);
  if (!session || !user) return false;
  const { accessToken, expiresAt, sid, cookie } = session;
  const isText = (text: unknown) => typeof text === 'string';
  return (
    isText(accessToken) &&
    isText(sid) &&
    isText(cookie) &&
    Number.isFinite(expiresAt) &&
    areCredentials(value as AccountSession) &&
    isId(user.id) &&
    [user.username, user.email, user.group].every(isText) &&
    Number.isFinite(user.quota)
  );
}

/**
 * The session's cookie after an answer: the last one that the service has set, or the one before.
 * "removed" when the service has ended the session.
 */
export function cookieAfter(setCookies: readonly string[], before: string): string | 'removed' {
  let cookie = before;
  for (const header of setCookies) {
    const [first = '', ...attributes] = header.split(';');
    const pair = first.trim();
    const name = cookieName(pair);
    if (!name) continue;
    const isRemoval =
      pair === `${name}=` || attributes.some((text) => text.trim().toLowerCase() === 'max-age=0');
    cookie = isRemoval ? 'removed' : pair;
  }
  return cookie;
}
