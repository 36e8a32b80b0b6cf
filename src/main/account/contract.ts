import type {
  AccountCheckoutInput,
  AccountPayment,
  AccountPlan,
  AccountSubscription,
  AccountUser,
  PaymentMethod,
  PaymentState,
} from '#shared/account';

/** An answer of the service's account interface, unchecked. */
export interface AccountReply {
  data: unknown;
  url: unknown;
  /** The session's cookie after this answer; empty without one. */
  cookie: string;
}

/** The signed-in session with the service, as everything about the account uses it. */
export interface AccountSessionClient {
  /** Rises whenever a session begins or ends. What was begun under an earlier one no longer counts. */
  readonly epoch: number;
  /** The signed-in user's id. */
  readonly identity: number | null;
  readonly currentUser: AccountUser | null;
  /** The time by the service's clock, in seconds. Everything that it says of times is meant so. */
  now(): number;
  /** Fails with "session_changed" once the epoch has moved on. Call it after everything awaited. */
  assertEpoch(epoch: number): void;
  /** A request with the session's credentials. Fails with an `AccountError`. */
  authenticated(path: string, method?: string, body?: unknown): Promise<AccountReply>;
  /** The data that such a request brings. Fails with "session_changed" unless `epoch` still holds. */
  ask(epoch: number, path: string, method?: string, body?: unknown): Promise<unknown>;
  /** Takes a fresh profile of the signed-in user in. */
  updateUser(profile: unknown, epoch: number): void;
}

/** An order with all that it takes to pay for it and to make its key. It stays in this process. */
export interface CheckoutOrder {
  id: string;
  userId: number;
  planId: number;
  method: string;
  /** The plan's group: never empty, "default" or "auto". */
  expectedGroup: string;
  /** The service's number of the order; empty until it is known. */
  tradeNo: string;
  /** The payment page's address; empty until it is known. */
  url: string;
  /** Fields to post to `url`; empty when the address is simply visited. */
  form: Record<string, string>;
  /** The name of the API key that belongs to the order. */
  tokenName: string;
  /** Set before the key is created, so that no crash leads to a second one. */
  creationAttempted: boolean;
  /** The user's newest subscription before the order, or 0: what comes of the order is newer. */
  lastSubscriptionId?: number;
  state: PaymentState;
  tokenId?: number;
  /** Until then, in milliseconds, a request may leave a second key that nobody needs. */
  spareKeysUntil?: number;
  group?: string;
  error?: string;
}

/** The stored orders. A change is on its way to the disk when a call returns. */
export interface OrderLedger {
  /** The newest order first. */
  list(userId: number): CheckoutOrder[];
  read(userId: number): CheckoutOrder | null;
  /** Puts the order in the place of the one with its id, or first. */
  write(order: CheckoutOrder): void;
  forget(order: CheckoutOrder): void;
  /** Settles once every change is stored. Fails when one could not be. */
  flush(): Promise<void>;
}

/** Has the agent work with an API key from now on. */
export type SaveKey = (key: string, owner: { userId: number; tokenId: number }) => Promise<void>;

export interface BillingSummary {
  user: AccountUser;
  plans: AccountPlan[];
  groups: string[];
  paymentMethods: PaymentMethod[];
}

export interface AccountBillingOptions {
  http: AccountSessionClient;
  ledger: OrderLedger;
  saveKey: SaveKey;
  /** Whether the agent was given this key last. */
  isChosenKey(tokenId: number): boolean;
}

/** Plans, orders and subscriptions of the signed-in user. */
export interface AccountBilling {
  summary(): Promise<BillingSummary>;
  subscriptions(): Promise<AccountSubscription[]>;
  /** The orders, the newest first; none when signed out. */
  payments(): AccountPayment[];
  /** Orders a plan. The answered order is pending. */
  checkout(input: AccountCheckoutInput): Promise<CheckoutOrder>;
  /** Looks whether an order can still be paid, and answers it then. Without an id, the newest. */
  reopen(orderId?: string): Promise<CheckoutOrder>;
  /** Brings every open order as far as it gets, and answers the newest. */
  check(): Promise<AccountPayment | null>;
}

/** The window in which an order is paid, at most one at a time. */
export interface PaymentWindow {
  /** Settles when its first page has loaded, or when the user is back already. */
  open(order: CheckoutOrder): Promise<void>;
  readonly isOpen: boolean;
  close(): void;
}
