/*
 * Drives AccountHttp against a test service that notes each request and gives the answers a test
 * has set. The tests cover which credentials go along, where requests may go, how answers are
 * judged, and how a session is renewed, ended or replaced. They follow a session by its identity,
 * by its epoch, which a renewal leaves alone, and by the list of sessions written to the store,
 * where null marks an end.
 */
import { expect, it } from 'vitest';
import { createAccountService, grant, profile, refusal } from '#test/account-service';
import type { AccountSession } from './session.ts';

const service = await createAccountService();
/**
 * A static import would be evaluated before the service above exists.
 */
const { AccountHttp } = await import('./http.ts');

const SELF = 'GET /api/user/self';
const REFRESH = 'POST /api/user/auth/refresh';

/**
 * An hour is far beyond the 30 s within which a token is renewed ahead of use; tests of that pass
 * a short lifetime.
 */
const tokenSession = (lifetime = 3600): AccountSession => ({
  accessToken: 'old-token',
  expiresAt: Date.now() / 1000 + lifetime,
  sid: 'the-sid',
  cookie: 'new_api_refresh=old-refresh',
  user: profile,
});
/**
 * Without an access token the user's id goes along instead, and nothing is renewed ahead.
 */
const cookieSession: AccountSession = {
  accessToken: '',
  expiresAt: 0,
  sid: '',
  cookie: 'session=abc=',
  user: profile,
};

function setUp(session: AccountSession | null = tokenSession()) {
  const written: (AccountSession | null)[] = [];
  const http = new AccountHttp({
    readAuth: () => session,
    writeAuth: (next) => void written.push(next),
    persistent: true,
  });
  return { http, written, self: () => http.authenticated('/api/user/self') };
}

it('proves who asks by token or by cookie, and says nothing of it to public pages', async () => {
  service.answer({ [SELF]: {}, 'GET /api/status': {} });
  await setUp().self();
  await setUp(cookieSession).self();
  await setUp().http.anonymous({ path: '/api/status' });
  const [token, cookie, anonymous] = service.asked.map(({ headers }) => headers);
  expect(token).toMatchObject({
    authorization: 'Bearer old-token',
    cookie: 'new_api_refresh=old-refresh',
    'x-auth-session': 'the-sid',
    origin: service.origin,
  });
  expect(cookie).toMatchObject({ cookie: 'session=abc=', 'new-api-user': '7' });
  for (const name of ['authorization', 'cookie', 'x-auth-session', 'new-api-user']) {
    expect(anonymous).not.toHaveProperty(name);
  }
});

it('goes to the account pages of the service alone', async () => {
  const { http } = setUp();
  // The last path has the right origin and prefix, but is refused for its fragment.
  for (const path of ['//evil.example/api/x', '/v1/models', 'https://evil.example', '/api/a#b']) {
    await expect(http.authenticated(path)).rejects.toMatchObject({ code: 'invalid_request' });
  }
  expect(service.asked).toEqual([]);
});

// Either success being true or the message 'success' will do, but only with a 2xx status, so the
// bare 500 fails. A redirect makes fetch itself fail, so it does not count as rejected by the
// service.
it.each([
  ['a success by its message', { more: { success: false, message: 'success' } }, undefined],
  ['a refusal', refusal(200, 'NO_STOCK'), { code: 'NO_STOCK', message: 'no', rejected: true }],
  ['a refusal without a code', refusal(400), { code: 'request_failed', rejected: true }],
  ['a success that failed', { status: 500 }, { code: 'request_failed', rejected: true }],
  ['a redirect', { status: 302 }, { code: 'network_error', rejected: false }],
])('takes %s for what it is', async (_, answer, problem) => {
  service.answer({ [SELF]: answer });
  const { http, self } = setUp();
  if (problem) await expect(self()).rejects.toMatchObject(problem);
  else await self();
  expect(http.identity).toBe(7);
});

it('repeats no secret that the service has answered with', async () => {
  const message = 'Is it p&ss, p%26ss, old-token or old-refresh?';
  service.answer({ 'POST /api/x': refusal(400, 'x', message) });
  const { http } = setUp();
  // The request's secret is masked both as it stands and URL-encoded, as p%26ss. The session's
  // token and cookie value are masked too, although the request is anonymous.
  const request = { path: '/api/x', method: 'POST', secrets: ['p&ss'] };
  await expect(http.anonymous(request)).rejects.toMatchObject({
    message: 'Is it [REDACTED], [REDACTED], [REDACTED] or [REDACTED]?',
  });
});

it('renews a lapsed session once for everybody, whether that is known before or told', async () => {
  service.answer({
    [REFRESH]: () => grant('new-token'),
    [SELF]: ({ headers }) =>
      headers.authorization === 'Bearer new-token' ? {} : refusal(401, 'AUTH_TOKEN_EXPIRED'),
  });
  // At 20 s the token is within the 30 s margin: one renewal, then three requests. At 40 s all
  // three go out with the old token, are told that it has expired, and are repeated after one
  // renewal, which makes six.
  for (const lifetime of [20, 40]) {
    service.asked.length = 0;
    const { http, self, written } = setUp(tokenSession(lifetime));
    await Promise.all([self(), self(), self()]);
    expect(service.count(REFRESH)).toBe(1);
    expect(service.count(SELF)).toBe(lifetime === 20 ? 3 : 6);
    expect(written.at(-1)).toMatchObject({
      accessToken: 'new-token',
      cookie: 'new_api_refresh=refresh-new-token',
    });
    expect(http.epoch).toBe(0);
  }
});

it('does not renew again what was renewed while an answer was on its way', async () => {
  let isFirst = true;
  service.answer({
    [REFRESH]: () => grant('new-token'),
    async [SELF]({ headers }) {
      if (headers.authorization === 'Bearer new-token') return {};
      const isLate = !isFirst;
      isFirst = false;
      // By the time this answer arrives, the other request has renewed the token, so the late one
      // sees that it used an older token and just tries again.
      if (isLate) await new Promise((resolve) => setTimeout(resolve, 100));
      return refusal(401, 'AUTH_TOKEN_EXPIRED');
    },
  });
  const { self } = setUp();
  await Promise.all([self(), self()]);
  expect(service.count(REFRESH)).toBe(1);
});

// A lifetime of 1 s forces a renewal first. The last two cases have no code because the request
// itself succeeds; its cookie ends the session.
it.each([
  ['the service refuses it', tokenSession(), { [SELF]: refusal(401) }, 'auth_required'],
  ['its renewal is refused', tokenSession(1), { [REFRESH]: refusal(401) }, 'auth_required'],
  [
    'its renewal names somebody else',
    tokenSession(1),
    { [REFRESH]: { ...grant('t'), data: { user: { id: 8 } } } },
    'invalid_response',
  ],
  ['the cookie is taken away', tokenSession(), { [SELF]: { cookies: ['session='] } }, undefined],
  [
    'the cookie is made to lapse',
    cookieSession,
    { [SELF]: { cookies: ['session=x; Path=/; MAX-AGE=0'] } },
    undefined,
  ],
])('ends the session when %s', async (_, session, answers, code) => {
  service.answer(answers);
  const { http, self, written } = setUp(session);
  if (code) await expect(self()).rejects.toMatchObject({ code });
  else await self();
  // The epoch is exactly 1: a refused renewal clears the session on the 401, and the renewal's own
  // error handling must not clear it again.
  expect(http).toMatchObject({ identity: null, epoch: 1 });
  expect(written.at(-1)).toBeNull();
});

it('keeps the session when its renewal gets no usable answer', async () => {
  // Without a code this becomes request_failed, which does not end a session, so a later request
  // can try the renewal again.
  service.answer({ [REFRESH]: refusal(503) });
  const { http, self } = setUp(tokenSession(1));
  await expect(self()).rejects.toMatchObject({ code: 'request_failed' });
  expect(http.identity).toBe(7);
});

it('follows the cookie that the service sets, unless it is of another kind', async () => {
  const cookies = ['other=1', 'session2=2', 'new_api_refresh=next; Path=/'];
  service.answer({ [SELF]: { cookies } });
  const { self, written } = setUp();
  await self();
  expect(written).toMatchObject([{ cookie: 'new_api_refresh=next', accessToken: 'old-token' }]);
  service.answer({ [SELF]: { cookies: ['session=1'] } });
  await self();
  // This session lives on a refresh cookie, so a plain session cookie is not taken over and
  // nothing more is written.
  expect(written).toHaveLength(1);
});

it('lets no answer of an earlier session touch the next one', async () => {
  let answer = () => {};
  const asked = new Promise<void>((resolve) => {
    service.answer({
      async [SELF]() {
        resolve();
        await new Promise<void>((done) => {
          answer = done;
        });
        return { cookies: ['new_api_refresh=stale'] };
      },
    });
  });
  const { http, self, written } = setUp();
  const late = self();
  // The request must have reached the service, so that the sign-in below interrupts it in flight.
  await asked;
  const epoch = http.beginLogin();
  answer();
  // Beginning the sign-in aborts the request, which shows as a network error; its stale cookie
  // must not be among the writes below.
  await expect(late).rejects.toMatchObject({ code: 'network_error' });
  http.acceptLogin({ data: grant('t').data, url: undefined, cookie: 'new_api_refresh=r' }, epoch);
  expect(() => http.assertEpoch(0)).toThrow('Account session changed');
  expect(written.map((session) => session?.cookie)).toEqual([undefined, 'new_api_refresh=r']);
});

it('signs out here at once, and then at the service', async () => {
  service.answer({ 'POST /api/user/auth/logout': refusal(500) });
  const { http, written } = setUp();
  const farewell = http.logout();
  // Checked before any await: the session is gone here before the service has answered.
  expect(http.identity).toBeNull();
  await expect(farewell).rejects.toMatchObject({ rejected: true });
  // The farewell goes through a client of its own, which still holds the old session.
  expect(service.asked).toMatchObject([{ headers: { authorization: 'Bearer old-token' } }]);
  await http.logout();
  expect(service.asked).toHaveLength(1);
  // The second sign-out finds no session and asks nothing, but still writes null.
  expect(written).toEqual([null, null]);
});
