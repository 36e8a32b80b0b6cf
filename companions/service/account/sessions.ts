/*
 * Begins, renews, checks and ends the sessions in `store.state.sessions`. A cookie carries
 * `id.secret`, and the store keeps only a digest of the secret. Token sessions also get a signed
 * `id.expiresAt.signature`, which `sessionOf` verifies on each request, while cookie sessions are
 * checked by their cookie. `renew` changes the secret every time and remembers one earlier digest,
 * to tell a lost answer from a copied cookie.
 */
import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { nowInSeconds, Refusal } from './envelope.ts';
import { digest, isSame } from './passwords.ts';
import type { Session, Store, User } from './store.ts';

const TOKEN_COOKIE = 'new_api_refresh';
const PLAIN_COOKIE = 'session';
const COOKIE_SECONDS = 30 * 24 * 60 * 60;

const newSecret = () => randomBytes(32).toString('base64url');

/**
 * The signed-in users. Most sessions have an access token that expires soon and a cookie that gets
 * them the next one; some accounts have a cookie alone.
 */
export interface Sessions {
  /** Answers the data of a sign-in, and sets the cookie. */
  begin(user: User, response: ServerResponse): Promise<unknown>;
  /** A new access token for the cookie of the request. Each cookie is good for one. */
  renew(request: IncomingMessage, response: ServerResponse): Promise<unknown>;
  /** Fails when nobody is signed in. */
  userOf(request: IncomingMessage): User;
  end(request: IncomingMessage, response: ServerResponse): Promise<void>;
}

export interface SessionsOptions {
  store: Store;
  /** How long an access token works. */
  accessSeconds: number;
  /**
   * The result goes to the client as it is, so it must leave out what `User` keeps to itself, such
   * as the password hash.
   */
  profile(user: User): object;
}

export function createSessions({ store, accessSeconds, profile }: SessionsOptions): Sessions {
  const { state } = store;

  // Access tokens depend on this key and cookies do not: with another key, the tokens already
  // given out fail, but `renew` still works.
  const sign = (text: string) =>
    createHmac('sha256', state.signingKey).update(text).digest('base64url');

  const userById = (id: number) => state.users.find((user) => user.id === id);

  // `setHeader` replaces an earlier `set-cookie`, so a response carries one cookie at most. A
  // `seconds` of 0 makes the browser delete it.
  const setCookie = (response: ServerResponse, name: string, value: string, seconds: number) =>
    response.setHeader(
      'set-cookie',
      `${name}=${value}; Path=/; Max-Age=${seconds}; HttpOnly; SameSite=Strict`,
    );

  function grant(session: Session, secret: string, user: User, response: ServerResponse) {
    const cookie = `${session.id}.${secret}`;
    if (session.kind === 'cookie') {
      setCookie(response, PLAIN_COOKIE, cookie, COOKIE_SECONDS);
      return profile(user);
    }
    setCookie(response, TOKEN_COOKIE, cookie, COOKIE_SECONDS);
    const expiresAt = nowInSeconds() + accessSeconds;
    // `sessionOf` rebuilds exactly this text to check the signature, so the two must change
    // together.
    const content = `${session.id}.${expiresAt}`;
    return {
      access_token: `${content}.${sign(content)}`,
      token_type: 'Bearer',
      access_expires_at: expiresAt,
      session: { sid: session.id },
      user: profile(user),
    };
  }

  // Finds the session by id alone and does not judge the secret. Callers must compare `hash`
  // themselves, since `renew` accepts two digests and `sessionOf` one. Without a cookie or a known
  // session the result is undefined.
  function cookieOf(request: IncomingMessage, name: string) {
    const pairs = (request.headers.cookie ?? '').split(/;\s*/);
    const value = pairs.find((pair) => pair.startsWith(`${name}=`))?.slice(name.length + 1);
    const [id, secret = ''] = value?.split('.') ?? [];
    const session = state.sessions.find((one) => one.id === id);
    return session && { session, hash: digest(secret) };
  }

  function sessionOf(request: IncomingMessage): Session {
    const token = request.headers.authorization?.replace(/^Bearer /, '');
    // A request with a token is judged by that alone; a bad one does not fall back to the cookie.
    if (token) {
      const [id, expiresAt, signature = ''] = token.split('.');
      const session = state.sessions.find((one) => one.id === id);
      const isOurs = isSame(signature, sign(`${id}.${expiresAt}`));
      // The session must still be stored, so ending it also stops tokens that have not expired.
      // The client has to repeat the id in a header of its own.
      if (session && isOurs && request.headers['x-auth-session'] === id) {
        // Expiry is looked at only once the signature holds. Its separate code lets a client tell
        // that it should renew, not sign in again.
        if (Number(expiresAt) > nowInSeconds()) return session;
        throw new Refusal(401, 'The access token has expired.', 'AUTH_TOKEN_EXPIRED');
      }
    } else {
      const found = cookieOf(request, PLAIN_COOKIE);
      // A cookie session needs the user's id in this header too; the cookie alone is not enough.
      const isUser = request.headers['new-api-user'] === String(found?.session.userId);
      if (found && isUser && found.hash === found.session.secret) return found.session;
    }
    throw new Refusal(401, 'Sign in first.', 'AUTH_REQUIRED');
  }

  const remove = (session: Session) => {
    state.sessions = state.sessions.filter((one) => one !== session);
    return store.save();
  };

  return {
    async begin(user, response) {
      const secret = newSecret();
      const session: Session = {
        id: randomBytes(12).toString('hex'),
        userId: user.id,
        kind: user.cookieSessions ? 'cookie' : 'token',
        secret: digest(secret),
        earlierSecret: '',
      };
      state.sessions.push(session);
      // Saved before the cookie is handed out, so a session that the client knows of survives a
      // restart.
      await store.save();
      return grant(session, secret, user, response);
    },

    async renew(request, response) {
      const found = cookieOf(request, TOKEN_COOKIE);
      const user = found && userById(found.session.userId);
      if (!found || !user) throw new Refusal(401, 'Sign in again.', 'AUTH_REQUIRED');
      const { session, hash } = found;
      // Say the cookie holds A. Renewing with A stores B and keeps A as the earlier one. If B
      // never arrives, A is accepted again and C replaces B. If B does arrive and is used, B
      // becomes the earlier one, and A coming back ends the session.
      if (hash === session.secret) {
        session.earlierSecret = hash;
      } else if (hash !== session.earlierSecret) {
        // An old cookie comes from somebody who has copied it, or was copied from.
        await remove(session);
        throw new Refusal(401, 'This session was used elsewhere. Sign in again.', 'AUTH_REVOKED');
      }
      // Otherwise the answer with the last cookie has not arrived, and the one before still counts.
      const secret = newSecret();
      session.secret = digest(secret);
      await store.save();
      return grant(session, secret, user, response);
    },

    userOf(request) {
      const user = userById(sessionOf(request).userId);
      if (!user) throw new Refusal(401, 'This account is gone.', 'AUTH_REQUIRED');
      return user;
    },

    async end(request, response) {
      // Throws when nobody is signed in, and also for an expired access token, so such a session
      // is not removed here.
      const session = sessionOf(request);
      setCookie(response, session.kind === 'cookie' ? PLAIN_COOKIE : TOKEN_COOKIE, '', 0);
      await remove(session);
    },
  };
}
