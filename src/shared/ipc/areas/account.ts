import type { AccountStanding } from '#shared/account';

/** The account at the service. These answer failures too; they fail only without an answer. */
export interface AccountRequests {
  /** "local": what is stored of the sign-in. "access": also what decides about chats. */
  accountSnapshot(scope?: 'local' | 'access'): AccountResult<AccountSnapshot>;
  accountLogout(): AccountResult<void>;
}

/** `message` is a text or the key of one. */
export type AccountResult<Value> =
  { ok: true; value: Value } | { ok: false; code: string; message: string };

export interface AccountSnapshot extends AccountStanding {
  user?: Record<string, unknown> | null;
}
