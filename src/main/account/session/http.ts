import { readText, withTimeLimit } from '#main/core';
import { TESSARY_ORIGIN } from '#shared/models';
import { type JsonRecord, record } from '#shared/values';
import { invalidResponse, user } from '../checks.ts';
import type { AccountReply, AccountSessionClient } from '../contract.ts';
import { AccountError } from '../error.ts';
import {
  type AccountSession,
  areCredentials,
  cookieAfter,
  cookieName,
  REFRESH_COOKIE,
  SESSION_COOKIE,
} from './session.ts';

/** Storage of the session. */
export interface SessionStore {
  readAuth(): AccountSession | null;
  writeAuth(session: AccountSession | null): void;
  /** Settles once every change is stored. Fails when one could not be. */
  flush?(): Promise<void>;
  /** Whether the session outlives the application. */
  readonly persistent: boolean;
}

export interface AccountRequest {
  path: string;
  method?: string;
  body?: unknown;
  /** Fails unless this is still the epoch; the present one when not given. */
  epoch?: number;
  /** Secrets that the request carries, which no message may repeat. */
  secrets?: readonly string[];
}

const TIMEOUT_MS = 20_000;
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
/** Longest reason of a refusal that fits where it is shown. */
const MAX_REASON_LENGTH = 500;
/** A token that lapses this soon, in seconds, is renewed before it is used. */
const REFRESH_AHEAD = 30;

/** Clocks that differ by less, in seconds, count as the same: an answer takes its time as well. */
const SAME_CLOCK = 60;

const TOKEN_EXPIRED = 'AUTH_TOKEN_EXPIRED';
/** After a refresh that failed with one of these, the session is of no more use. */
const REFRESH_ENDS = ['auth_required', 'invalid_response', TOKEN_EXPIRED];

const signInFirst = (message: string) => new AccountError('auth_required', message);

/**
 * The one way to the service's account pages. It holds the signed-in session and keeps it alive. An
 * answer that comes after the session has ended changes nothing any more.
 */
export class AccountHttp implements AccountSessionClient {
  #session: AccountSession | null;
  #epoch = 0;
  /** Abandons what is still asked for the present session. */
  #requests = new AbortController();
  #refresh: Promise<void> | undefined;
  /** By so many seconds the service's clock is ahead of this computer's. */
  #clockAhead = 0;

  constructor(private readonly store: SessionStore) {
    this.#session = store.readAuth();
  }

  get epoch(): number {
    return this.#epoch;
  }

  get identity(): number | null {
    return this.#session?.user.id ?? null;
  }

  get currentUser() {
    return this.#session?.user ?? null;
  }

  now(): number {
    return Date.now() / 1000 + this.#clockAhead;
  }

  assertEpoch(epoch: number): void {
    if (epoch === this.#epoch) return;
    throw new AccountError('session_changed', 'Account session changed; previous result discarded');
  }

  /** Ends the session here. The service isn't told. */
  clear(): void {
    this.#requests.abort();
    this.#requests = new AbortController();
    this.#epoch += 1;
    this.#keep(null);
  }

  /** Asks nothing any more. The session goes on with whoever reads it from the store next. */
  retire(): void {
    this.#requests.abort();
  }

  /** Ends the present session, and answers the epoch that the next one is to have. */
  beginLogin(): number {
    this.clear();
    return this.#epoch;
  }

  /** A request that says nothing about who makes it. */
  anonymous(request: AccountRequest): Promise<AccountReply> {
    return this.#raw(request, false);
  }

  async authenticated(path: string, method?: string, body?: unknown): Promise<AccountReply> {
    if (!this.#session) throw signInFirst('Please sign in');
    const epoch = this.#epoch;
    const { accessToken, expiresAt } = this.#session;
    if (accessToken && expiresAt <= this.now() + REFRESH_AHEAD) await this.refresh();
    this.assertEpoch(epoch);
    const used = this.#session.accessToken;
    try {
      return await this.#raw({ path, method, body, epoch }, true);
    } catch (error) {
      if (!(error instanceof AccountError) || error.code !== TOKEN_EXPIRED) throw error;
    }
    // Others whose requests met the same end may have renewed it by now.
    if (this.#session?.accessToken === used) await this.refresh();
    this.assertEpoch(epoch);
    return this.#raw({ path, method, body, epoch }, true);
  }

  async ask(epoch: number, path: string, method?: string, body?: unknown): Promise<unknown> {
    const { data } = await this.authenticated(path, method, body);
    this.assertEpoch(epoch);
    return data;
  }

  /** Renews the access token, once for everybody who needs it just now. */
  refresh(): Promise<void> {
    if (this.#refresh) return this.#refresh;
    const refresh = this.#renew().finally(() => {
      if (this.#refresh === refresh) this.#refresh = undefined;
    });
    this.#refresh = refresh;
    return refresh;
  }

  async #renew(): Promise<void> {
    if (!this.#session || cookieName(this.#session.cookie) !== REFRESH_COOKIE) {
      this.clear();
      throw signInFirst('Please sign in again');
    }
    const epoch = this.#epoch;
    const { id } = this.#session.user;
    try {
      const request = { path: '/api/user/auth/refresh', method: 'POST', epoch };
      const reply = await this.#raw(request, true);
      if (record(record(reply.data)?.user)?.id !== id) {
        throw invalidResponse('Refreshed account identity did not match');
      }
      this.acceptLogin(reply, epoch);
    } catch (error) {
      const isOver = error instanceof AccountError && REFRESH_ENDS.includes(error.code);
      if (isOver && epoch === this.#epoch) this.clear();
      throw error;
    }
  }

  /** Begins the session that the service has granted. */
  acceptLogin({ data, cookie }: AccountReply, epoch: number): void {
    this.assertEpoch(epoch);
    const answer = record(data);
    if (!answer) throw invalidResponse('Invalid authentication response');
    const grant = readGrant(answer);
    if (!grant && cookieName(cookie) !== SESSION_COOKIE) {
      throw invalidResponse('Authentication response has no usable session');
    }
    const credentials = { ...(grant ?? { accessToken: '', expiresAt: 0, sid: '' }), cookie };
    if (!areCredentials(credentials)) {
      throw invalidResponse('Invalid authentication credentials');
    }
    this.#keep({ ...credentials, user: user(grant ? answer.user : answer) });
  }

  updateUser(profile: unknown, epoch: number): void {
    this.assertEpoch(epoch);
    if (!this.#session) throw signInFirst('Please sign in');
    if (!Number.isFinite(record(profile)?.quota)) {
      throw invalidResponse('Account balance is unavailable');
    }
    const fresh = user(profile);
    if (fresh.id !== this.#session.user.id) {
      throw new AccountError('session_changed', 'Unexpected account identity');
    }
    this.#keep({ ...this.#session, user: fresh });
  }

  /** The session is over here at once; then the service is told, which may fail. */
  async logout(): Promise<void> {
    const session = this.#session;
    this.clear();
    if (!session) return;
    const farewell = new AccountHttp({
      readAuth: () => session,
      writeAuth() {},
      persistent: false,
    });
    if (session.accessToken) await farewell.authenticated('/api/user/auth/logout', 'POST');
    else await farewell.authenticated('/api/user/logout');
  }

  /** The text without the given secrets, and without those of the present session. */
  redact(text: string, secrets: readonly string[] = []): string {
    const { accessToken = '', cookie = '', sid = '' } = this.#session ?? {};
    const values = [...secrets, accessToken, cookie, sid].flatMap((secret) =>
      cookieName(secret) ? [secret, secret.slice(secret.indexOf('=') + 1)] : [secret],
    );
    return values
      .filter(Boolean)
      .flatMap((value) => [value, encodeURIComponent(value)])
      .reduce((masked, value) => masked.replaceAll(value, '[REDACTED]'), text);
  }

  #keep(session: AccountSession | null): void {
    this.#session = session;
    this.store.writeAuth(session);
  }

  async #raw(request: AccountRequest, isAuthenticated: boolean): Promise<AccountReply> {
    const { path, method = 'GET', body, epoch = this.#epoch } = request;
    await this.store.flush?.();
    this.assertEpoch(epoch);
    const url = new URL(path, TESSARY_ORIGIN);
    const { origin } = new URL(TESSARY_ORIGIN);
    if (!path.startsWith('/api/') || url.origin !== origin || url.hash) {
      throw new AccountError('invalid_request', 'Account endpoint cannot be changed');
    }
    const session = isAuthenticated ? this.#session : null;
    const secrets = [
      ...(request.secrets ?? []),
      ...(session ? [session.accessToken, session.cookie, session.sid] : []),
    ];

    let answer: unknown;
    let response: Response;
    try {
      response = await fetch(url, {
        method,
        headers: {
          accept: 'application/json',
          origin,
          ...(body !== undefined && { 'content-type': 'application/json' }),
          ...(session && credentialHeaders(session)),
        },
        ...(body !== undefined && { body: JSON.stringify(body) }),
        redirect: 'error',
        signal: withTimeLimit(this.#requests.signal, TIMEOUT_MS),
      });
      this.#compareClocks(response.headers.get('date'));
      this.assertEpoch(epoch);
      answer = JSON.parse(await readText(response, MAX_ANSWER_BYTES));
      this.assertEpoch(epoch);
    } catch (error) {
      if (error instanceof AccountError) throw error;
      throw new AccountError(
        'network_error',
        'Account request failed; check the connection. Mutating requests are not automatically retried.',
        false,
        error,
      );
    }

    const fields = record(answer);
    if (!fields) throw invalidResponse('Invalid account API response');
    this.#assertGranted(response, fields, session !== null, secrets);

    const before = session?.cookie ?? '';
    const cookie = cookieAfter(response.headers.getSetCookie(), before);
    if (session && cookie !== before) this.#followCookie(cookie);
    return { data: fields.data, url: fields.url, cookie: cookie === 'removed' ? '' : cookie };
  }

  #compareClocks(date: string | null): void {
    const difference = (Date.parse(date ?? '') - Date.now()) / 1000;
    this.#clockAhead = Math.abs(difference) >= SAME_CLOCK ? difference : 0;
  }

  #assertGranted(
    { status, ok }: Response,
    { success, message, code: given }: JsonRecord,
    isAuthenticated: boolean,
    secrets: readonly string[],
  ): void {
    const code = typeof given === 'string' ? given : 'request_failed';
    if (status === 401 && isAuthenticated) {
      const isExpired = code === TOKEN_EXPIRED;
      if (!isExpired) this.clear();
      throw new AccountError(
        isExpired ? code : 'auth_required',
        'Your sign-in session has expired; please sign in again',
        true,
      );
    }
    if (ok && (success === true || message === 'success')) return;
    const reason =
      typeof message === 'string'
        ? this.redact(message, secrets).slice(0, MAX_REASON_LENGTH)
        : 'Account request was rejected';
    throw new AccountError(code, reason, true);
  }

  /** The service renews the cookie with any answer, or ends the session by taking it away. */
  #followCookie(cookie: string): void {
    if (!this.#session) return;
    if (cookie === 'removed') {
      this.clear();
      return;
    }
    const session = { ...this.#session, cookie };
    // A cookie of the other kind of session is none of this one's.
    if (areCredentials(session)) this.#keep(session);
  }
}

function readGrant({ access_token, token_type, access_expires_at, session }: JsonRecord) {
  if (typeof access_token !== 'string' || !access_token) return undefined;
  const sid = record(session)?.sid;
  const isComplete =
    token_type === 'Bearer' &&
    typeof access_expires_at === 'number' &&
    Number.isFinite(access_expires_at) &&
    access_expires_at > 0 &&
    typeof sid === 'string' &&
    sid !== '';
  if (!isComplete) throw invalidResponse('Invalid authentication bundle');
  return { accessToken: access_token, expiresAt: access_expires_at, sid };
}

const credentialHeaders = ({ accessToken, user, cookie, sid }: AccountSession) => ({
  ...(accessToken
    ? { authorization: `Bearer ${accessToken}` }
    : { 'new-api-user': String(user.id) }),
  ...(cookie && { cookie }),
  ...(sid && { 'x-auth-session': sid }),
});
