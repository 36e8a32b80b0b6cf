import type {
  AccountCheckoutInput,
  AccountEmailForm,
  AccountKeyPage,
  AccountLoginForm,
  AccountPayment,
  AccountPolicy,
  AccountRegistrationForm,
  AccountSnapshot,
  KeyGroupOptions,
  KeyRouting,
  PlatformNotice,
} from '#shared/account';

/**
 * The account at the service. These answer failures too; the requests themselves fail only for
 * others than the main window's own document.
 */
export interface AccountRequests {
  /** "local": what is stored of the sign-in, at once. "access": also what decides about chats. */
  accountSnapshot(scope?: 'local' | 'access'): AccountResult<AccountSnapshot>;
  /** Signed in only when the snapshot has a user; else `twoFactorRequired` tells what is missing. */
  accountLogin(form: AccountLoginForm): AccountResult<AccountSnapshot>;
  accountVerifyTwoFactor(form: { code: string }): AccountResult<AccountSnapshot>;
  /** Has the service send the code for a registration. */
  accountVerifyEmail(form: AccountEmailForm): AccountResult<void>;
  /** Does not sign in. */
  accountRegister(form: AccountRegistrationForm): AccountResult<void>;
  /** The user is signed out also when this fails. */
  accountLogout(): AccountResult<void>;
  /** Markdown, from the service. */
  accountLegal(policy: AccountPolicy): AccountResult<string>;

  /** Orders a plan, and opens its payment page. */
  accountCheckout(input: AccountCheckoutInput): AccountResult<AccountPayment>;
  /** Without an id, the newest order is meant. */
  accountReopenPayment(orderId?: string): AccountResult<void>;

  /** With the id of a key, its present routing is among the answer. */
  accountKeyGroups(id?: number): AccountResult<KeyGroupOptions>;
  accountListKeys(page?: number): AccountResult<AccountKeyPage>;
  /** Without routing, the key belongs to the user's own group. */
  accountCreateKey(name: string, routing?: KeyRouting): AccountResult<void>;
  accountSetKeyGroup(id: number, routing: KeyRouting): AccountResult<void>;
  accountRenameKey(id: number, name: string): AccountResult<void>;
  accountDeleteKey(id: number): AccountResult<void>;
  /** The key itself, to be shown. */
  accountRevealKey(id: number): AccountResult<string>;
  accountCopyKey(id: number): AccountResult<void>;
  /** Has the agent work with this key. */
  accountUseKey(id: number): AccountResult<void>;

  /** Fails like any other request. */
  platformNotice(): PlatformNotice;
  /** From now on, no notice opens by itself until the next start. */
  platformNoticePresented(): void;
  /** How the reports of turns come through. */
  reportingStatus(): ReportingStatus;
}

export interface ReportingStatus {
  enabled: boolean;
  /** Without a place to send them to, none are made. */
  configured: boolean;
  /** Counted since the user has signed in. */
  pending: number;
  sent: number;
  dropped: number;
  error?: 'capacity' | 'serialization' | 'delivery';
  lastSuccess?: string;
}

/** `message` is a text or the key of one. */
export type AccountResult<Value> =
  { ok: true; value: Value } | { ok: false; code: string; message: string };
