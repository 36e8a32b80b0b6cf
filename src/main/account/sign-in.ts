import { constants, publicEncrypt } from 'node:crypto';
import type { AccountFeatures, AccountUser } from '#shared/account';
import { type JsonRecord, record } from '#shared/values';
import { email, field, hasBreaks, invalidInput, invalidResponse, object } from './checks.ts';
import type { AccountReply } from './contract.ts';
import { AccountError } from './error.ts';
import type { AccountHttp } from './session/http.ts';

const FEATURES_FRESH_MS = 30_000;

const POLICY_PAGES: ReadonlyMap<unknown, string> = new Map([
  ['agreement', 'user-agreement'],
  ['privacy', 'privacy-policy'],
]);

/** Features that count until the service has said which it offers. */
const UNKNOWN_FEATURES: AccountFeatures = {
  register: false,
  passwordLogin: false,
  passwordRegister: false,
  passwordEncryption: false,
  emailVerification: true,
  challengeRequired: false,
  challengeSiteKey: '',
  agreementRequired: true,
  privacyRequired: true,
};

/** Signing in, registering and signing out. Every form comes from the page, unchecked. */
export interface AccountAuthService {
  /** Asks the service for its features, at most every 30 seconds. */
  features(): Promise<AccountFeatures>;
  /** The same as far as it is known. */
  localFeatures(): AccountFeatures;
  /** Whether a sign-in waits for its code. */
  readonly twoFactorRequired: boolean;
  /** Afterwards somebody is signed in, or `twoFactorRequired` is true. */
  login(form: unknown): Promise<void>;
  verifyTwoFactor(form: unknown): Promise<void>;
  /** Has the service send a code for a registration. */
  verifyEmail(form: unknown): Promise<void>;
  /** Doesn't sign in. */
  register(form: unknown): Promise<void>;
  /** The text of "agreement" or "privacy". */
  legal(kind: unknown): Promise<string>;
  /** Signs out here at once. Fails when the service could not be told. */
  logout(): Promise<void>;
}

export interface AccountAuthServiceOptions {
  http: AccountHttp;
  /** Puts in order what another user has left, before anybody works with the new session. */
  welcome(): Promise<void>;
}

export function createAccountAuthService({
  http,
  welcome,
}: AccountAuthServiceOptions): AccountAuthService {
  let known: { features: AccountFeatures; freshUntil: number } | undefined;
  /** The sign-in that waits for its code. */
  let flow: { token: string; expiresAt: number; epoch: number; username: string } | undefined;

  async function features(): Promise<AccountFeatures> {
    if (known && known.freshUntil > Date.now()) return known.features;
    const { data } = await http.anonymous({ path: '/api/status' });
    const status = record(data);
    if (!status) throw invalidResponse('Account configuration unavailable');
    known = { features: readFeatures(status), freshUntil: Date.now() + FEATURES_FRESH_MS };
    return known.features;
  }

  async function assertRegistration(): Promise<AccountFeatures> {
    const offered = await features();
    if (offered.register && offered.passwordRegister) return offered;
    throw new AccountError('registration_disabled', 'Registration is disabled');
  }

  async function encrypt(password: string, epoch: number) {
    const { data } = await http.anonymous({ path: '/api/user/login/encryption-key', epoch });
    return encrypted(password, record(data));
  }

  /** `username` is what the user has typed. */
  async function accept(reply: AccountReply, epoch: number, username: string): Promise<void> {
    http.acceptLogin(reply, epoch);
    flow = undefined;
    try {
      // Purchases of one person must not go to the account of another, whoever mixed them up.
      const user = http.currentUser;
      if (user && !isCalled(user, username)) throw invalidResponse('account.otherUser');
      await welcome();
    } catch (error) {
      if (http.epoch === epoch) http.clear();
      throw error;
    }
  }

  const isWaiting = () =>
    flow !== undefined && flow.expiresAt > http.now() && flow.epoch === http.epoch;

  return {
    features,
    localFeatures: () => known?.features ?? UNKNOWN_FEATURES,
    get twoFactorRequired() {
      return isWaiting();
    },

    async login(input) {
      const before = http.epoch;
      const form = object(input);
      const username = field(form, 'username', 1, 100);
      const password = field(form, 'password', 1, 128, false);
      const offered = await features();
      if (!offered.passwordLogin) {
        throw new AccountError('login_disabled', 'Password sign-in is disabled');
      }
      const proof = challenge(form, offered);
      http.assertEpoch(before);
      const epoch = http.beginLogin();
      flow = undefined;
      const reply = await http.anonymous({
        path: `/api/user/login?turnstile=${encodeURIComponent(proof)}`,
        method: 'POST',
        body: {
          username,
          ...(offered.passwordEncryption ? await encrypt(password, epoch) : { password }),
        },
        secrets: [password, proof],
        epoch,
      });
      const open = readFlow(reply, http.now());
      if (open) flow = { ...open, epoch, username };
      else await accept(reply, epoch, username);
    },

    async verifyTwoFactor(input) {
      const code = field(object(input), 'code', 1, 100);
      if (!flow || !isWaiting()) {
        const message = 'The verification step expired; sign in again';
        throw new AccountError('auth_required', message);
      }
      const { token, epoch, username } = flow;
      const request = {
        path: '/api/user/login/2fa',
        method: 'POST',
        body: { code, flow_token: token },
        secrets: [code, token],
        epoch,
      };
      const reply = await http.anonymous(request).catch((error) => {
        // No code will do any more: the next try begins with name and password.
        if (error instanceof AccountError && /expired/i.test(error.code)) flow = undefined;
        throw error;
      });
      await accept(reply, epoch, username);
    },

    async verifyEmail(input) {
      const form = object(input);
      const address = email(form);
      const proof = challenge(form, await assertRegistration());
      const query = `email=${encodeURIComponent(address)}&turnstile=${encodeURIComponent(proof)}`;
      await http.anonymous({ path: `/api/verification?${query}`, secrets: [proof] });
    },

    async register(input) {
      const form = object(input);
      const offered = await assertRegistration();
      const username = field(form, 'username', 1, 20);
      const password = field(form, 'password', 8, 20, false);
      const address = email(form);
      const code = form.code === undefined ? '' : field(form, 'code', 0, 20);
      if (offered.emailVerification && !code) {
        throw invalidInput('Email verification code is required');
      }
      const hasTerms = offered.agreementRequired || offered.privacyRequired;
      if (hasTerms && form.acceptedTerms !== true) {
        const message = 'Review and accept the applicable account terms';
        throw new AccountError('terms_required', message);
      }
      const proof = challenge(form, offered);
      await http.anonymous({
        path: `/api/user/register?turnstile=${encodeURIComponent(proof)}`,
        method: 'POST',
        body: { username, password, email: address, verification_code: code },
        secrets: [password, code, proof],
      });
    },

    async legal(kind) {
      const page = POLICY_PAGES.get(kind);
      if (!page) throw invalidInput('Unknown account policy');
      const { data } = await http.anonymous({ path: `/api/${page}` });
      if (typeof data !== 'string') throw invalidResponse('Account policy is unavailable');
      return data;
    },

    logout() {
      flow = undefined;
      return http.logout();
    },
  };
}

function readFeatures(status: JsonRecord): AccountFeatures {
  const rate = (value: unknown) =>
    typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : undefined;
  const quotaPerUnit = rate(status.quota_per_unit);
  const usdExchangeRate = rate(status.usd_exchange_rate);
  const siteKey = status.turnstile_site_key;
  return {
    ...(quotaPerUnit && { quotaPerUnit }),
    ...(usdExchangeRate && { usdExchangeRate }),
    register: status.register_enabled === true,
    passwordLogin: status.password_login_enabled === true,
    passwordRegister: status.password_register_enabled === true,
    passwordEncryption: status.password_login_encryption_enabled === true,
    emailVerification: status.email_verification !== false,
    challengeRequired: status.turnstile_check === true,
    challengeSiteKey: typeof siteKey === 'string' ? siteKey : '',
    agreementRequired: status.user_agreement_enabled === true,
    privacyRequired: status.privacy_policy_enabled === true,
  };
}

/** The proof that a human asks, where the form brings one. The forms of this application can't. */
function challenge(form: JsonRecord, { challengeRequired }: AccountFeatures): string {
  const proof = form.challenge === undefined ? '' : field(form, 'challenge', 0, 4096);
  if (proof || !challengeRequired) return proof;
  const message = 'Complete the server-required verification before continuing';
  throw new AccountError('challenge_required', message);
}

/**
 * Whether somebody signs in by this name or address, as far as the service tells both. It may be as
 * lenient about letter case and accents.
 */
function isCalled({ username, email }: AccountUser, name: string): boolean {
  const isSame = (own: string) => !own.localeCompare(name, 'en', { sensitivity: 'base' });
  return isSame(username) || isSame(email) || (!email && name.includes('@'));
}

/** Nothing when the sign-in needs no code. */
function readFlow({ data }: AccountReply, now: number) {
  const answer = record(data);
  if (answer?.require_2fa !== true) return undefined;
  const { flow_token: token, expires_at: expiresAt } = answer;
  const isOpen = typeof expiresAt === 'number' && expiresAt > now;
  if (typeof token === 'string' && !hasBreaks(token) && isOpen) return { token, expiresAt };
  throw invalidResponse('Invalid two-factor sign-in flow');
}

function encrypted(password: string, answer: JsonRecord | undefined) {
  const { public_key: key, kid } = answer ?? {};
  if (typeof key !== 'string' || typeof kid !== 'string') {
    throw invalidResponse('Password encryption configuration is unavailable');
  }
  try {
    const padding = constants.RSA_PKCS1_OAEP_PADDING;
    const sealed = publicEncrypt({ key, padding, oaepHash: 'sha256' }, Buffer.from(password));
    return { password_encrypted: sealed.toString('base64'), encryption_key_id: kid };
  } catch {
    throw invalidResponse('Password encryption key is invalid');
  }
}
