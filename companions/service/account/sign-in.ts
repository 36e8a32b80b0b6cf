/*
 * Offers the routes for signing in with a password and an optional code, for renewing and ending
 * sessions, and for registering with a verified address. A correct password either begins a
 * session or parks the user in `flows` under a random token, which the code route redeems. `Codes`
 * serves both uses, with the flow token or the e-mail address as the purpose. Codes and flows live
 * in memory, so a restart drops sign-ins that are under way, while users and sessions are in the
 * store.
 */
import { randomBytes, randomInt } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import type { Route } from '../http.ts';
import { accountRoute, nowInSeconds, Refusal, textOf } from './envelope.ts';
import { createPasswordReader, hashPassword, isPassword } from './passwords.ts';
import type { Sessions } from './sessions.ts';
import type { Store, User } from './store.ts';

const CODE_SECONDS = 10 * 60;
/** A sign-in or a registration ends after this many wrong codes. */
const CODE_TRIES = 5;

/** The service's offers and demands around sign-in, by the names that they travel under. */
export interface AccountRules {
  register_enabled: boolean;
  password_login_enabled: boolean;
  password_register_enabled: boolean;
  password_login_encryption_enabled: boolean;
  email_verification: boolean;
  turnstile_check: boolean;
  turnstile_site_key: string;
  user_agreement_enabled: boolean;
  privacy_policy_enabled: boolean;
}

export interface SignInOptions {
  store: Store;
  sessions: Sessions;
  rules: AccountRules;
  /** Brings a message to the user, in place of an e-mail or a telephone. */
  tell(message: string): void;
}

/** Codes of six digits that somebody has been told, each for one purpose and one use. */
class Codes {
  private readonly open = new Map<string, { code: string; expiresAt: number; tries: number }>();

  issue(purpose: string): { code: string; expiresAt: number } {
    // `randomInt` leaves out its upper bound, so the number has at most six digits; 42 becomes
    // `000042`.
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    const expiresAt = nowInSeconds() + CODE_SECONDS;
    // A new code for the same purpose replaces the old one and starts its tries again at zero.
    this.open.set(purpose, { code, expiresAt, tries: 0 });
    return { code, expiresAt };
  }

  /**
   * Returns quietly on success and throws otherwise, so whatever follows a call may rely on the
   * code having been right.
   */
  check(purpose: string, given: string): void {
    const entry = this.open.get(purpose);
    // The order matters: a try is counted only for a code that is still open. Tries 1 to 5 go on
    // to the comparison; the sixth closes the code and is refused even if it is right.
    if (!entry || entry.expiresAt <= nowInSeconds() || ++entry.tries > CODE_TRIES) {
      this.open.delete(purpose);
      throw new Refusal(400, 'This code has expired. Ask for a new one.', 'CODE_EXPIRED');
    }
    // White space is dropped, so `123 456` matches `123456`. A wrong code leaves the entry open
    // for another try.
    if (given.replace(/\s/g, '') !== entry.code) {
      throw new Refusal(400, 'The code is not right.', 'CODE_WRONG');
    }
    this.open.delete(purpose);
  }
}

export function signInRoutes({ store, sessions, rules, tell }: SignInOptions): Route[] {
  const { state } = store;
  const passwords = createPasswordReader();
  const codes = new Codes();
  /** Sign-ins that wait for their code. */
  const flows = new Map<string, User>();

  // User names must match exactly, addresses in any case, because `readEmail` stores them in lower
  // case. One name is held against both fields, so registration also refuses a user name that is
  // somebody's address.
  const findUser = (name: string) =>
    state.users.find(({ username, email }) => username === name || email === name.toLowerCase());

  function checkHuman(url: URL) {
    if (!rules.turnstile_check || url.searchParams.get('turnstile')) return;
    throw new Refusal(400, 'Show first that you are no program.', 'TURNSTILE_REQUIRED');
  }

  async function signIn(user: User, response: ServerResponse) {
    // The caller passes on either the data of a session or a demand for a code; in the second case
    // no session exists and no cookie is set yet.
    if (!user.twoFactor) return sessions.begin(user, response);
    const flow = randomBytes(24).toString('base64url');
    // The flow token is the key in both maps: `codes` holds the code and `flows` the user that it
    // signs in.
    const { code, expiresAt } = codes.issue(flow);
    flows.set(flow, user);
    tell(`The sign-in code for ${user.username} is ${code}.`);
    return { require_2fa: true, flow_token: flow, expires_at: expiresAt };
  }

  return [
    accountRoute('GET', /^\/api\/user\/login\/encryption-key$/, async () => ({
      data: await passwords.publicKey(),
    })),

    accountRoute('POST', /^\/api\/user\/login$/, async ({ url, body, response }) => {
      if (!rules.password_login_enabled) {
        throw new Refusal(403, 'Nobody can sign in with a password.', 'LOGIN_DISABLED');
      }
      checkHuman(url);
      const user = findUser(textOf(body, 'username'));
      // Read before the user is judged, so a stale encryption key is reported as such whether or
      // not the name exists.
      const password = await passwords.read(body);
      if (!user || !(await isPassword(password, user.password))) {
        throw new Refusal(400, 'User name or password is not right.', 'LOGIN_FAILED');
      }
      return { data: await signIn(user, response) };
    }),

    accountRoute('POST', /^\/api\/user\/login\/2fa$/, async ({ body, response }) => {
      const flow = textOf(body, 'flow_token');
      // Throws before `flows` is touched, so after a mistyped code the same flow token can be
      // tried again.
      codes.check(flow, textOf(body, 'code'));
      const user = flows.get(flow);
      flows.delete(flow);
      if (!user) throw new Refusal(400, 'Sign in again.', 'CODE_EXPIRED');
      return { data: await sessions.begin(user, response) };
    }),

    accountRoute('POST', /^\/api\/user\/auth\/refresh$/, async ({ request, response }) => ({
      data: await sessions.renew(request, response),
    })),

    ...[
      { method: 'POST' as const, path: /^\/api\/user\/auth\/logout$/ },
      { method: 'GET' as const, path: /^\/api\/user\/logout$/ },
    ].map(({ method, path }) =>
      accountRoute(method, path, async ({ request, response }) => {
        await sessions.end(request, response);
        return {};
      }),
    ),

    accountRoute('GET', /^\/api\/verification$/, ({ url }) => {
      checkHuman(url);
      const email = readEmail(url.searchParams.get('email'));
      if (findUser(email)) {
        throw new Refusal(400, 'There is an account with this address.', 'EMAIL_TAKEN');
      }
      tell(`E-mail to ${email}: your code for Tessary is ${codes.issue(email).code}.`);
      return {};
    }),

    accountRoute('POST', /^\/api\/user\/register$/, async ({ url, body }) => {
      if (!rules.register_enabled || !rules.password_register_enabled) {
        throw new Refusal(403, 'There are no new accounts at present.', 'REGISTRATION_DISABLED');
      }
      checkHuman(url);
      const username = textOf(body, 'username', { max: 20 });
      const email = readEmail(body.email);
      // Hashing is awaited before the check for taken names. From that check to the `push` nothing
      // is awaited, so no other request can take the name in between; an `await` there would allow
      // duplicates.
      const password = await hashPassword(textOf(body, 'password', { min: 8, max: 20 }));
      if (findUser(username) || findUser(email)) {
        throw new Refusal(400, 'This name or address is taken.', 'USER_EXISTS');
      }
      // Checked after the names, because a right code is used up: a taken user name leaves it
      // valid for a second attempt.
      if (rules.email_verification) codes.check(email, textOf(body, 'verification_code'));
      state.users.push({
        id: store.nextId(),
        username,
        email,
        password,
        quota: 0,
        twoFactor: false,
        cookieSessions: false,
      });
      await store.save();
      return {};
    }),
  ];
}

function readEmail(value: unknown): string {
  if (typeof value === 'string' && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(value) && value.length <= 50) {
    return value.toLowerCase();
  }
  throw new Refusal(400, 'This is no e-mail address.', 'BAD_REQUEST');
}
