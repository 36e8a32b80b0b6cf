/*
 * Runs the sign-in service from sign-in.ts against a simulated account service that replies by
 * method and path and lists what it was asked in `service.asked`. A test calls `setUp` for an
 * `AccountHttp` with its own session in memory, may replace single replies through
 * `service.answer`, and then drives login, second code, registration or policies. Results are read
 * in two places: `http` tells who is signed in, and the list of requests tells what was sent or
 * held back. The simulated service is shared by the whole module, so replies have to be in place
 * before the call that needs them.
 */
import { constants, generateKeyPairSync, privateDecrypt } from 'node:crypto';
import { expect, it } from 'vitest';
import { createAccountService, grant, refusal } from '#test/account-service';
import type { AccountSession } from './session/session.ts';

const service = await createAccountService();
/**
 * Imported dynamically because static imports would be evaluated before `createAccountService()`
 * has run.
 */
const { AccountHttp } = await import('./session/http.ts');
const { createAccountAuthService } = await import('./sign-in.ts');

const STATUS = 'GET /api/status';
const LOGIN = 'POST /api/user/login';
const REGISTER = 'POST /api/user/register';
const open = {
  password_login_enabled: true,
  register_enabled: true,
  password_register_enabled: true,
};

/**
 * `status` overrides single fields of `open`, so a case names only what differs from a service
 * that offers everything.
 */
function setUp(status: object = {}) {
  service.answer({
    [STATUS]: { data: { ...open, ...status } },
    [LOGIN]: grant('token'),
    [REGISTER]: {},
  });
  let session: AccountSession | null = null;
  const http = new AccountHttp({
    readAuth: () => session,
    writeAuth(next) {
      session = next;
    },
    persistent: true,
  });
  return { http, auth: createAccountAuthService({ http, welcome: async () => {} }) };
}

/**
 * The spaces matter: the name is trimmed, the password has to arrive with both of its own.
 */
const ada = { username: ' ada ', password: ' p&ss ' };
const bodyOf = (what: string) => service.asked.find((request) => request.what === what)?.body;

it('sends the password as typed, or sealed where the service wants that', async () => {
  const { auth, http } = setUp();
  await auth.login(ada);
  expect(http.identity).toBe(7);
  expect(bodyOf(LOGIN)).toEqual({ username: 'ada', password: ' p&ss ' });

  // `bodyOf` returns the first match, so with the earlier login still listed it would yield the
  // body with the plain password.
  service.asked.length = 0;
  const { publicKey, privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  // A second auth service is needed here, since the first one keeps the features it has read for
  // 30 seconds and would go on sending the password unsealed.
  const sealing = setUp({ password_login_encryption_enabled: true });
  const key = { public_key: publicKey.export({ type: 'spki', format: 'pem' }), kid: 'k1' };
  service.answer({ 'GET /api/user/login/encryption-key': { data: key } });
  await sealing.auth.login(ada);
  const { password_encrypted: sealed, ...rest } = bodyOf(LOGIN) ?? {};
  expect(rest).toEqual({ username: 'ada', encryption_key_id: 'k1' });
  // OAEP adds randomness, so the sealed text differs with each run and can only be checked by
  // decrypting it with the same padding and hash.
  const padding = constants.RSA_PKCS1_OAEP_PADDING;
  const text = privateDecrypt(
    { key: privateKey, padding, oaepHash: 'sha256' },
    Buffer.from(String(sealed), 'base64'),
  );
  expect(text.toString()).toBe(' p&ss ');
});

// The long password is one character over the limit of 128. The forms in the last three rows fail
// before the features are even requested.
it.each([
  [{ password_login_enabled: false }, ada, 'login_disabled'],
  [{ turnstile_check: true }, ada, 'challenge_required'],
  [{}, { ...ada, password: 'x'.repeat(129) }, 'invalid_input'],
  [{}, { ...ada, username: 'a\nb' }, 'invalid_input'],
  [{}, null, 'invalid_input'],
])('does not begin to sign in with %j and %j', async (status, form, code) => {
  const { auth, http } = setUp(status);
  await expect(auth.login(form)).rejects.toMatchObject({ code });
  expect(service.count(LOGIN)).toBe(0);
  // The epoch is still 0 because these checks all throw before `http.beginLogin()`.
  expect(http.epoch).toBe(0);
});

it('takes a second code after a wrong one, but none after its time', async () => {
  const { auth, http } = setUp();
  // `expires_at` counts in seconds, hence the division; this flow stays open for a minute.
  const flow = { require_2fa: true, flow_token: 'f', expires_at: Date.now() / 1000 + 60 };
  const isRight = ({ body }: { body: { code?: unknown } }) => body.code === '123';
  service.answer({
    [LOGIN]: { data: flow },
    'POST /api/user/login/2fa': (request) =>
      isRight(request) ? grant('t') : refusal(400, 'WRONG'),
  });
  await auth.login(ada);
  expect(auth.twoFactorRequired).toBe(true);
  // "WRONG" doesn't match /expired/i, so the flow survives and the next code can use the same
  // token.
  await expect(auth.verifyTwoFactor({ code: '1' })).rejects.toMatchObject({ code: 'WRONG' });
  expect(auth.twoFactorRequired).toBe(true);
  await auth.verifyTwoFactor({ code: ' 123 ' });
  expect(http.identity).toBe(7);

  await auth.login(ada);
  await auth.logout();
  // Counted after the sign-out, so that the comparison below covers the refused code alone:
  // without a flow it fails before a request is made.
  const asked = service.asked.length;
  await expect(auth.verifyTwoFactor({ code: '123' })).rejects.toMatchObject({
    code: 'auth_required',
  });
  expect(service.asked).toHaveLength(asked);
  // A time of 1 has long passed, so `readFlow` rejects the reply and the login itself fails
  // instead of waiting for a code.
  service.answer({ [LOGIN]: { data: { ...flow, expires_at: 1 } } });
  await expect(auth.login(ada)).rejects.toMatchObject({ code: 'invalid_response' });
});

it('begins anew once the service takes no code any more', async () => {
  const { auth } = setUp();
  // The flow has a minute left, so only the error code, which contains "EXPIRED", can end it.
  const flow = { require_2fa: true, flow_token: 'f', expires_at: Date.now() / 1000 + 60 };
  service.answer({
    [LOGIN]: { data: flow },
    'POST /api/user/login/2fa': refusal(400, 'CODE_EXPIRED'),
  });
  await auth.login(ada);
  await expect(auth.verifyTwoFactor({ code: '1' })).rejects.toMatchObject({ code: 'CODE_EXPIRED' });
  expect(auth.twoFactorRequired).toBe(false);
});

// Comparison by base letters makes "ÁDA" equal to "ada". The last row needs a granted user with an
// address: without one, `isCalled` accepts any name that contains "@".
it.each([
  ['ÁDA', true],
  ['Ada@Example.org', true],
  ['eve', false],
  ['eve@example.org', false],
])('lets only the one in who has asked for it: %s', async (username, isAda) => {
  const { auth, http } = setUp();
  const signingIn = auth.login({ ...ada, username });
  if (!isAda) await expect(signingIn).rejects.toMatchObject({ message: 'account.otherUser' });
  else await signingIn;
  // The reply is accepted before the names are compared, so a null identity shows that `accept`
  // has cleared the session again.
  expect(http.identity).toBe(isAda ? 7 : null);
});

const form = { username: 'eve', password: '12345678', email: ' Eve@Example.org ', code: '1' };
// The third column is the expected error, undefined for success. Flags count only as real
// booleans: the text 'true' neither accepts the terms nor opens registration. A code is required
// unless the status says `email_verification: false`.
it.each([
  [{}, { ...form, acceptedTerms: true }, undefined],
  [{ user_agreement_enabled: true }, { ...form, acceptedTerms: 'true' }, 'terms_required'],
  [{}, { ...form, code: undefined }, 'invalid_input'],
  [{ email_verification: false }, { ...form, code: undefined }, undefined],
  [{}, { ...form, password: '1234567' }, 'invalid_input'],
  [{}, { ...form, email: 'eve@two@example.org' }, 'invalid_input'],
  [{ register_enabled: 'true' }, form, 'registration_disabled'],
])('registers with %j and %j, or says %s', async (status, input, code) => {
  const { auth, http } = setUp(status);
  if (code) await expect(auth.register(input)).rejects.toMatchObject({ code });
  else await auth.register(input);
  expect(service.count(REGISTER)).toBe(code ? 0 : 1);
  if (!code) expect(bodyOf(REGISTER)).toMatchObject({ email: 'eve@example.org' });
  expect(http.identity).toBeNull();
});

it('asks for the features once in a while, and for no other pages than the policies', async () => {
  // A rate must be above 0 to count, so the 0 is left out of the features while the 7 is kept.
  const { auth } = setUp({ quota_per_unit: 0, usd_exchange_rate: 7 });
  expect(auth.localFeatures()).toMatchObject({ passwordLogin: false });
  await auth.features();
  expect(await auth.features()).toMatchObject({ usdExchangeRate: 7, emailVerification: true });
  expect(auth.localFeatures()).not.toHaveProperty('quotaPerUnit');
  expect(service.count(STATUS)).toBe(1);
  // The pages are in a Map, which knows only its own keys; a plain object would find its inherited
  // `constructor` here.
  await expect(auth.legal('constructor')).rejects.toMatchObject({ code: 'invalid_input' });
});
