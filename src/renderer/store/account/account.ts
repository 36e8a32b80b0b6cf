import { invoke } from '#renderer/foundation';
import { type AccountAccess, type AccountStanding, accountAccess } from '#shared/account';
import type { RequestAnswer, RequestArgs, RequestKey } from '#shared/ipc';
import { record } from '#shared/values';

const REQUESTS = {
  snapshot: 'accountSnapshot',
  login: 'accountLogin',
  register: 'accountRegister',
  verifyEmail: 'accountVerifyEmail',
  verifyTwoFactor: 'accountVerifyTwoFactor',
  logout: 'accountLogout',
  legal: 'accountLegal',
  checkout: 'accountCheckout',
  reopenPayment: 'accountReopenPayment',
  keyGroups: 'accountKeyGroups',
  setKeyGroup: 'accountSetKeyGroup',
  createKey: 'accountCreateKey',
  renameKey: 'accountRenameKey',
  deleteKey: 'accountDeleteKey',
  listKeys: 'accountListKeys',
  revealKey: 'accountRevealKey',
  copyKey: 'accountCopyKey',
  useKey: 'accountUseKey',
} as const satisfies Record<string, RequestKey>;

type AccountApi = {
  [Name in keyof typeof REQUESTS]: (
    ...args: RequestArgs<(typeof REQUESTS)[Name]>
  ) => Promise<RequestAnswer<(typeof REQUESTS)[Name]>>;
};

/** The account at the service. A refusal comes as an answer, with its own code and message. */
export const accountApi = Object.fromEntries(
  Object.entries(REQUESTS).map(([name, key]) => [
    name,
    (...args: unknown[]) =>
      (invoke as (key: RequestKey, ...args: unknown[]) => unknown)(key, ...args),
  ]),
) as AccountApi;

/** `detail` is the announcing party's own marker, by which it knows its own announcements. */
export const ACCOUNT_CHANGED_EVENT = 'platform-account-changed';
export const ACCOUNT_SIGNED_OUT_EVENT = 'platform-account-signed-out';
/** The user has to sign in or subscribe before a chat can go on. */
export const ACCOUNT_CHAT_REQUIRED_EVENT = 'platform-account-chat-required';

let epoch = 0;

/** Rises with every sign-out. What was asked of the account before it no longer counts. */
export function accountEpoch(): number {
  return epoch;
}

export function announceAccountSignedOut(): void {
  epoch += 1;
  window.dispatchEvent(new Event(ACCOUNT_SIGNED_OUT_EVENT));
}

export function announceAccountChanged(detail?: unknown): void {
  window.dispatchEvent(new CustomEvent(ACCOUNT_CHANGED_EVENT, { detail }));
}

export function announceChatRequired(): void {
  window.dispatchEvent(new Event(ACCOUNT_CHAT_REQUIRED_EVENT));
}

const GATE_CODES: readonly unknown[] = [
  'auth_required',
  'subscription_required',
  'account_unavailable',
  'session_changed',
];

/**
 * Whether a request failed because the account may not chat. Then the account dialog is asked for,
 * and the caller shows no error of its own.
 */
export function isAccountGateError(error: unknown): boolean {
  const isGate = GATE_CODES.includes(record(error)?.code);
  if (isGate) announceChatRequired();
  return isGate;
}

/** `now` is in seconds. */
export function accountAccessStatus(
  snapshot: AccountStanding | null | undefined,
  loading: boolean,
  error: string | null | undefined,
  now: number,
): AccountAccess | 'loading' {
  if (loading) return 'loading';
  if (error) return 'unavailable';
  return snapshot ? accountAccess(snapshot, now) : 'loading';
}
