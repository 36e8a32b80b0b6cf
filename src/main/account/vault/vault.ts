import type { Logger } from '#main/log';
import { ACCOUNT_SECRET_REF, isOpenOrder } from '#shared/account';
import { ErrorCodes, messageOf, stableCode } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { CheckoutOrder, OrderLedger } from '../contract.ts';
import { AccountError } from '../error.ts';
import type { SessionStore } from '../session/http.ts';
import { type AccountSession, validAuth } from '../session/session.ts';
import { type AccountVaultState, type KeySelection, readState, validOrder } from './state.ts';

/** An account that could not be read, kept when the next one took its place. */
const UNREADABLE_REF = `${ACCOUNT_SECRET_REF}-unreadable`;

/** All that is stored of the account. What goes in and comes out are copies. */
export interface HostAccountVault extends SessionStore, OrderLedger {
  /** Whether nobody has ever signed in here. */
  readonly isNew: boolean;
  /** The key that the agent works with for a user. */
  selection(userId: number): KeySelection | undefined;
  select(userId: number, selection: KeySelection): void;
  /** The ids of the providers that somebody has chosen a key for. */
  chosenProviders(): string[];
  /** Whose keys the settings hold, also those that nobody has chosen here; unknown after a sign-out. */
  readonly keyOwner: number | undefined;
  /** Notes that all keys in the settings are this user's, and forgets which ones the others have chosen. */
  leaveKeysTo(userId: number): void;
  /** Forgets who was signed in, and all that is settled. Open orders wait for their user. */
  clearAccount(): void;
  flush(): Promise<void>;
}

/** Nothing is lost: the account is there again when the system's key store opens. */
export const { KEY_STORE_CLOSED } = ErrorCodes;

export const unavailable = () =>
  new AccountError(
    'account_state_unavailable',
    'Account storage is unavailable; restart or recover encrypted account state before retrying',
  );

const EMPTY: AccountVaultState = { version: 1, auth: null, orders: {}, selections: {} };

/**
 * Reads the account. One that is damaged counts as signed out: it stays as it is until somebody
 * signs in again, and is set aside then. Fails only when host-core doesn't answer.
 */
export async function loadHostAccountVault(
  host: HostClient,
  logger: Pick<Logger, 'app'>,
): Promise<HostAccountVault> {
  const { value } = await host
    .call('secrets.getForRuntime', { secretRef: ACCOUNT_SECRET_REF })
    .catch((error) => {
      const code = stableCode(error);
      throw code === KEY_STORE_CLOSED ? new AccountError(code, messageOf(error)) : unavailable();
    });
  const known = value === null ? EMPTY : readState(value);
  if (!known) logger.app('persistence', 'warn', 'the stored account cannot be read');
  const state = structuredClone(known ?? EMPTY);

  /** Nothing changes when somebody who isn't signed in signs out. */
  let stored = JSON.stringify(state);
  let unreadable = known ? null : value;
  let writing: Promise<void> = Promise.resolve();

  const write = async (secretRef: string, text: string) => {
    const { ok } = await host.call('secrets.set', { secretRef, value: text });
    if (!ok) throw unavailable();
  };

  async function storeNewest(): Promise<void> {
    const text = JSON.stringify(state);
    if (text === stored) return;
    if (unreadable !== null) await write(UNREADABLE_REF, unreadable);
    unreadable = null;
    await write(ACCOUNT_SECRET_REF, text);
    stored = text;
  }

  /** One write at a time. Each brings all that has changed, also what an earlier one couldn't. */
  function persist(): Promise<void> {
    writing = writing.catch(() => {}).then(storeNewest);
    // Callers that need the value stored wait with `flush`.
    writing.catch(() => {});
    return writing;
  }

  const list = (userId: number): CheckoutOrder[] => structuredClone(state.orders[userId] ?? []);

  return {
    persistent: true,
    isNew: value === null,
    readAuth: () => structuredClone(state.auth),
    writeAuth(session: AccountSession | null) {
      if (session && !validAuth(session)) throw unavailable();
      state.auth = structuredClone(session);
      void persist();
    },

    list,
    read: (userId) => list(userId)[0] ?? null,
    write(order) {
      if (!validOrder(order)) throw unavailable();
      const orders = state.orders[order.userId] ?? [];
      const index = orders.findIndex(({ id }) => id === order.id);
      state.orders[order.userId] =
        index < 0
          ? [structuredClone(order), ...orders]
          : orders.with(index, structuredClone(order));
      void persist();
    },
    forget({ id, userId }) {
      const orders = state.orders[userId] ?? [];
      state.orders[userId] = orders.filter((order) => order.id !== id);
      void persist();
    },

    selection: (userId) => structuredClone(state.selections[userId]),
    select(userId, selection) {
      state.selections[userId] = structuredClone(selection);
      void persist();
    },
    chosenProviders: () => Object.values(state.selections).map(({ providerId }) => providerId),
    get keyOwner() {
      return state.keyOwner;
    },
    leaveKeysTo(userId) {
      const own = state.selections[userId];
      state.keyOwner = userId;
      state.selections = own ? { [userId]: own } : {};
      void persist();
    },

    clearAccount() {
      const open = Object.entries(state.orders).map(([userId, orders]) => [
        userId,
        orders.filter(isOpenOrder),
      ]);
      const orders = Object.fromEntries(open.filter(([, orders]) => orders?.length));
      Object.assign(state, structuredClone(EMPTY), { orders, keyOwner: undefined });
      void persist();
    },
    flush: () =>
      persist().catch(() => {
        throw unavailable();
      }),
  };
}
