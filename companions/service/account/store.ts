import { randomBytes, randomUUID } from 'node:crypto';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

export interface User {
  id: number;
  username: string;
  email: string;
  /** See `hashPassword`. */
  password: string;
  /** The balance, in units of quota. */
  quota: number;
  /** Sign-in asks for a code as well. */
  twoFactor: boolean;
  /** Gets one session cookie for everything, without tokens that expire. */
  cookieSessions: boolean;
}

export interface Session {
  id: string;
  userId: number;
  kind: 'token' | 'cookie';
  /** Hashes of the cookie's secret and of the one before it; see `renew`. */
  secret: string;
  earlierSecret: string;
}

export interface SubscriptionOrder {
  /** The number by which the buyer and the service speak of it. */
  tradeNo: string;
  /** Opens its payment page. */
  ticket: string;
  userId: number;
  planId: number;
  method: string;
  status: 'pending' | 'success';
  createdAt: number;
}

/** Stored as it travels, like keys. */
export interface Subscription {
  id: number;
  user_id: number;
  plan_id: number;
  status: 'active' | 'expired' | 'cancelled';
  upgrade_group: string;
  start_time: number;
  end_time: number;
  next_reset_time: number;
  amount_total: number;
  amount_used: number;
}

export interface ApiKey {
  id: number;
  user_id: number;
  key: string;
  name: string;
  group: string;
  /** 1 enabled, 2 disabled, 3 exhausted, 4 expired. */
  status: number;
  created_time: number;
  expired_time: number;
  unlimited_quota: boolean;
  remain_quota: number;
  used_quota: number;
  model_limits_enabled: boolean;
  model_limits: string;
  allow_ips: string | null;
  cross_group_retry: boolean;
  auto_groups: string[];
}

export interface State {
  /** Signs access tokens. */
  signingKey: string;
  lastId: number;
  users: User[];
  sessions: Session[];
  orders: SubscriptionOrder[];
  subscriptions: Subscription[];
  keys: ApiKey[];
}

/** Everything that the service knows of its accounts, in one file. */
export interface Store {
  readonly state: State;
  /** True for a store that has just been made and is still empty. */
  readonly isNew: boolean;
  nextId(): number;
  /** Settles once the state as it is now is on the disk. */
  save(): Promise<void>;
}

export async function openStore(file: string): Promise<Store> {
  const text = await readFile(file, 'utf8').catch((error) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
  const state: State = text
    ? JSON.parse(text)
    : {
        signingKey: randomBytes(32).toString('base64url'),
        lastId: 0,
        users: [],
        sessions: [],
        orders: [],
        subscriptions: [],
        keys: [],
      };
  let lastWrite = Promise.resolve();
  let nextWrite: Promise<void> | undefined;
  return {
    state,
    isNew: !text,
    nextId: () => ++state.lastId,
    save() {
      // Calls that come while a write waits for its turn share that write.
      nextWrite ??= lastWrite
        .catch(() => {})
        .then(() => {
          nextWrite = undefined;
          lastWrite = replaceFile(file, JSON.stringify(state, null, 1));
          return lastWrite;
        });
      return nextWrite;
    },
  };
}

/** In one step: a service that is killed leaves the old file or the new one. */
export async function replaceFile(file: string, text: string): Promise<void> {
  const draft = `${file}.${randomUUID()}.tmp`;
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  try {
    await writeFile(draft, text, { mode: 0o600, flush: true });
    await rename(draft, file);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}
