/*
 * Supplies made-up answers to the account requests of the gallery and opens the account dialog for
 * a view. The snapshots build on each other by spreading: `NEW` adds a user and plans to
 * `SIGNED_OUT`, and `SUBSCRIBED` adds a subscription and a payment to `NEW`, so a change in one
 * reaches those after it. `SNAPSHOTS` ties each view to one of them, and both `accountAnswers` and
 * `openAccountView` look the view up there.
 */
import { openAccountDialog } from '#renderer/commands';
import type {
  AccountKey,
  AccountKeyPage,
  AccountPlan,
  AccountSnapshot,
  KeyGroupOptions,
} from '#shared/account';
import type { RequestKey } from '#shared/ipc';

/** The account of the sample user. */

const at = (text: string) => Date.parse(text) / 1000;

/**
 * The id decides more than identity: plan 3 lasts a year and the others a month, and plan 1
 * belongs to "light" and the others to "studio".
 */
const plan = (id: number, title: string, subtitle: string, price: number): AccountPlan => ({
  id,
  title,
  subtitle,
  price,
  currency: 'CNY',
  durationUnit: id === 3 ? 'year' : 'month',
  durationValue: 1,
  group: id === 1 ? 'light' : 'studio',
});

/**
 * The base of the other snapshots. A field added here appears in all of them unless a later one
 * replaces it.
 */
const SIGNED_OUT: AccountSnapshot = {
  features: {
    quotaPerUnit: 500_000,
    usdExchangeRate: 7.1,
    register: true,
    passwordLogin: true,
    passwordRegister: true,
    passwordEncryption: true,
    emailVerification: true,
    challengeRequired: false,
    challengeSiteKey: '',
    agreementRequired: true,
    privacyRequired: true,
  },
  user: null,
  plans: [],
  groups: [],
  paymentMethods: [],
  payment: null,
  payments: [],
  twoFactorRequired: false,
  isPaying: false,
  sessionPersistent: true,
};

const NEW: AccountSnapshot = {
  ...SIGNED_OUT,
  user: {
    id: 1,
    username: 'marenlind',
    email: 'maren@harbor-times.example',
    group: 'studio',
    quota: 3_000_000,
  },
  subscriptions: [],
  plans: [
    plan(1, 'Dinghy', 'For evenings and weekends', 29),
    plan(2, 'Cutter', 'For daily work', 88),
    plan(3, 'Schooner', 'For a year at sea', 880),
  ],
  groups: ['light', 'studio'],
  paymentMethods: [
    { type: 'alipay', name: 'Alipay' },
    { type: 'wxpay', name: 'WeChat Pay' },
  ],
};

/**
 * Shared by `payment` and `payments`, so that the open payment and its entry in the list agree.
 * `as const` keeps "pending" and "alipay" as literal types instead of `string`.
 */
const order = { id: 'o1', planId: 2, method: 'alipay', state: 'pending' } as const;

/**
 * The subscription has used 3,817,605 of 6,197,183, about 62%. Its end lies in 2096, so that it
 * doesn't run out while the gallery is in use. Times are in seconds, as `at` divides by 1000.
 */
const SUBSCRIBED: AccountSnapshot = {
  ...NEW,
  subscriptions: [
    {
      id: 1,
      planId: 2,
      status: 'active',
      group: 'studio',
      startsAt: at('2026-03-12T08:12:44Z'),
      nextResetAt: at('2096-04-01T00:00:00Z'),
      expiresAt: at('2096-04-12T07:12:44Z'),
      amountTotal: 6_197_183,
      amountUsed: 3_817_605,
    },
  ],
  payment: { ...order, orderNumber: '2026033014117' },
  payments: [{ ...order, orderNumber: '2026033014117' }],
};

/**
 * `more` is spread last, so it can replace any default: key 4 becomes exhausted and unusable that
 * way.
 */
const key = (id: number, name: string, group: string, more: Partial<AccountKey>): AccountKey => ({
  id,
  name,
  group,
  status: 'enabled',
  expiresAt: null,
  usable: true,
  selected: false,
  ...more,
});
/**
 * A total of 21 with 20 to a page makes two pages, though only four keys are listed.
 */
const KEYS: AccountKeyPage = {
  userId: 1,
  page: 1,
  pageSize: 20,
  total: 21,
  items: [
    key(1, 'desk', 'studio', { selected: true }),
    key(2, 'timetable-ci', 'auto', { expiresAt: at('2026-10-01T00:00:00Z') }),
    key(3, 'laptop', 'light', {}),
    key(4, '', '', { status: 'exhausted', usable: false }),
  ],
};
const GROUPS: KeyGroupOptions = {
  userId: 1,
  currentGroup: 'studio',
  groups: [
    { name: 'auto', description: 'the first group that answers', ratio: 1 },
    { name: 'studio', description: 'for daily work', ratio: 1 },
    { name: 'night', description: 'slow hours', ratio: 0.5 },
    { name: 'light', description: 'small models', ratio: 0.3 },
  ],
  autoGroups: ['studio', 'night', 'light'],
  maxAutoGroups: 4,
  routing: { group: 'auto', autoGroups: ['studio', 'night', 'light'], crossGroupRetry: true },
};

/** The account of each view. "account-" views open the whole dialog, the others the guide. */
const SNAPSHOTS: Record<string, AccountSnapshot> = {
  'account-panel': SUBSCRIBED,
  'account-form': SIGNED_OUT,
  'account-code': { ...SIGNED_OUT, twoFactorRequired: true },
  'guide-form': SIGNED_OUT,
  'guide-plans': {
    ...NEW,
    subscriptions: [{ id: 1, planId: 2, status: 'expired', group: 'studio' }],
  },
  'guide-keys': SUBSCRIBED,
};
export const ACCOUNT_VIEWS = Object.keys(SNAPSHOTS);

/**
 * The inner envelope of an account answer. The bridge wraps it once more, so the keys arrive as `{
 * ok: true, data: { ok: true, value: KEYS } }`.
 */
const ok = (value: unknown) => ({ ok: true, value });

export const accountAnswers = (view: string): Partial<Record<RequestKey, unknown>> => ({
  accountSnapshot: ok(SNAPSHOTS[view] ?? SUBSCRIBED),
  accountListKeys: ok(KEYS),
  accountKeyGroups: ok(GROUPS),
  accountRevealKey: ok(`sk-${'0123456789abcdef'.repeat(3)}`),
  accountCopyKey: ok(undefined),
  accountLegal: ok('Terms of use\n\nEverybody on board keeps a life vest within reach.'),
  platformNotice: { content: 'The harbour office is closed on Monday.', autoOpen: false },
});

export function openAccountView(view: string): void {
  // A view without a snapshot opens nothing, although `accountAnswers` would give it `SUBSCRIBED`.
  // "guide-plans" opens the guide, "account-form" the whole dialog.
  if (SNAPSHOTS[view]) openAccountDialog({ guided: view.startsWith('guide') });
}
