import { readFile } from 'node:fs/promises';
import { nowInSeconds } from './envelope.ts';
import { newKey, newKeyValue } from './keys.ts';
import { hashPassword } from './passwords.ts';
import { newSubscription, PLANS, QUOTA_PER_DOLLAR } from './plans.ts';
import { replaceFile, type Store, type User } from './store.ts';

const DAY = 24 * 60 * 60;

interface Seed extends Partial<Pick<User, 'twoFactor' | 'cookieSessions'>> {
  username: string;
  /** Of a subscription: when it began, in days before today, and how much of its quota is gone. */
  plan?: { age: number; used: number };
}

/** The first one is what a new installation signs in with. */
const SEEDS: Seed[] = [
  { username: 'subscriber', plan: { age: 3, used: 0.1 } },
  { username: 'newcomer' },
  { username: 'careful', plan: { age: 3, used: 0.2 }, twoFactor: true },
  { username: 'lapsed', plan: { age: 33, used: 0.9 } },
  { username: 'spender', plan: { age: 20, used: 1 } },
  { username: 'oldtimer', plan: { age: 3, used: 0.3 }, cookieSessions: true },
];

export interface SeedOptions {
  store: Store;
  /** Gets name and password of the first account; all seeded accounts have its password. */
  accountFile: string;
  /** The first account's key. */
  developmentKey: string;
}

/** Fills a new store with accounts that are each in another situation. */
export async function seedAccounts({ store, accountFile, developmentKey }: SeedOptions) {
  const known = await readFile(accountFile, 'utf8').then(JSON.parse, () => undefined);
  const password: string = known?.password ?? newKeyValue().slice(-12);
  const hashed = await hashPassword(password);
  for (const { username, plan, twoFactor = false, cookieSessions = false } of SEEDS) {
    const user: User = {
      id: store.nextId(),
      username,
      email: `${username}@tessary.example`,
      password: hashed,
      quota: 5 * QUOTA_PER_DOLLAR,
      twoFactor,
      cookieSessions,
    };
    store.state.users.push(user);
    const cutter = PLANS.find(({ title }) => title === 'Cutter');
    if (!plan || !cutter) continue;
    const began = nowInSeconds() - plan.age * DAY;
    const subscription = newSubscription(store, user, cutter, began);
    subscription.amount_used = Math.round(subscription.amount_total * plan.used);
    const value = username === SEEDS[0]?.username ? developmentKey : undefined;
    store.state.keys.push(newKey(store, user, 'desk', value));
  }
  const account = { username: SEEDS[0]?.username, password };
  await replaceFile(accountFile, `${JSON.stringify(account)}\n`);
  await store.save();
}
