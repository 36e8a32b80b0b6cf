/*
 * Tests the key list against a scripted window bridge. `pagesOf` serves keys one to a page,
 * `claimAfter` replays snapshots to obtain a claim, and `open` starts a list and lets the first
 * load settle. The tests then compare the calls that were sent with the state that is left. They
 * cover automatic choice, revealing, refusals and readiness.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { announceAccountSignedOut } from '#renderer/store';
import type { AccountKey, AccountKeyPage, AccountSnapshot } from '#shared/account';
import { answer, isolateViews, refusal, settle } from '#test/account-views';
import { signal } from '#test/page-store';
import { installWindowBridge, type Script } from '#test/window-bridge';
import { createAccountKeys } from './account-keys.ts';
import { type SubscribedClaim, watchSignIn } from './claim.ts';
import { keyReadiness } from './key-pages.ts';

/** Pages of one key each. */
const pagesOf =
  (...keys: Partial<AccountKey>[]) =>
  (page = 1) =>
    answer({
      userId: 7,
      page,
      pageSize: 1,
      total: keys.length,
      items: keys.slice(page - 1, page).map((key) => ({ id: page, ...key })),
    } as AccountKeyPage);

isolateViews();

async function open(script: Script, claim?: SubscribedClaim) {
  // `script` is spread last, so a test can replace any of these default answers.
  const bridge = installWindowBridge({
    providersList: () => ({ providers: [] }),
    sessionList: () => ({ sessions: [] }),
    settingsGet: () => ({}),
    appGetOnboarding: () => ({ showChecklist: false, steps: [] }),
    accountUseKey: () => answer(undefined),
    ...script,
  });
  const keys = createAccountKeys(claim);
  // `start` returns the function that ends the list, which is thus run when the test is over.
  onTestFinished(keys.start());
  await settle();
  return { ...bridge, ...keys, now: keys.view.getState };
}

const signedOut = { user: null } as AccountSnapshot;
const accountWith = (subscriptions: AccountSnapshot['subscriptions']) =>
  ({ user: { id: 7 }, payments: [], subscriptions }) as unknown as AccountSnapshot;
const subscribed = accountWith([{ id: 1, planId: 1, group: '', status: 'active' }]);

/** The claim that a view hands on after it has seen these snapshots. */
const claimAfter = (...snapshots: AccountSnapshot[]) =>
  snapshots.reduce((watch, snapshot) => watchSignIn(watch, snapshot, 100), {
    seen: null,
    wasSignedOut: false,
  } as Parameters<typeof watchSignIn>[0]).claim;

it('chooses a key for nobody but who has just signed in to what is paid for', () => {
  expect(claimAfter(subscribed)).toBeUndefined();
  // An empty list of subscriptions right after the sign-in settles the matter, so a later purchase
  // brings no claim.
  expect(claimAfter(signedOut, accountWith([]), subscribed)).toBeUndefined();
  // Undefined subscriptions, unlike the empty list above, leave the question open for the next
  // snapshot.
  const claim = claimAfter(signedOut, accountWith(undefined), subscribed);
  // A claim can be used once: the second call yields false.
  expect([claim?.claim(), claim?.claim()]).toEqual([true, false]);
});

it('finds the first key that works, on whatever page it is', async () => {
  const claim = claimAfter(signedOut, subscribed);
  const { now, sent } = await open(
    { accountListKeys: pagesOf({}, { usable: false }, { usable: true }) },
    claim,
  );
  // Ids equal page numbers, so 3 is the key on the third page, after one without `usable` and one
  // where it is false.
  expect(sent('accountUseKey')).toEqual([[3]]);
  expect(now()).toMatchObject({ data: { page: 3 }, notice: 'activated', busy: false });
});

it.each([
  ['another is selected, even one that has run out', { selected: true, usable: false }],
  ['somebody has signed out meanwhile', undefined],
])('chooses none when %s', async (_, second) => {
  // The first page already has a usable key. None may be taken before the later pages are read,
  // since a selected key on page 2 rules the choice out.
  const list = pagesOf({ usable: true }, second ?? {}, { usable: true });
  const { sent } = await open(
    {
      accountListKeys: (page) => {
        // Signs out while page 2 is being read, between finding a usable key and activating it.
        if (page === 2 && !second) announceAccountSignedOut();
        return list(page);
      },
    },
    claimAfter(signedOut, subscribed),
  );
  expect(sent('accountUseKey')).toEqual([]);
});

it('shows a key for thirty seconds, and no longer than until the next step', async () => {
  const { now, reveal, copy } = await open({
    accountListKeys: pagesOf({}),
    accountRevealKey: () => answer('sk-1'),
    accountCopyKey: () => answer(undefined),
  });
  await reveal(1);
  await vi.advanceTimersByTimeAsync(29_000);
  expect(now().revealed).toEqual({ id: 1, key: 'sk-1' });
  // Revealing again drops the first timer. The key is still there 58 seconds after the first
  // reveal, and goes 30 seconds after the second.
  await reveal(1);
  await vi.advanceTimersByTimeAsync(29_000);
  expect(now().revealed).not.toBeNull();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(now().revealed).toBeNull();
  await reveal(1);
  // Copying hides the key because each new step begins by doing so.
  await copy(1);
  expect(now()).toMatchObject({ revealed: null, notice: 'copied' });
});

it('never shows a key that comes after its list has gone', async () => {
  // Holds the answer back until the list has ended.
  const late = signal();
  installWindowBridge({
    accountListKeys: pagesOf({}),
    accountRevealKey: async () => {
      await late.told;
      return answer('sk-1');
    },
  });
  const keys = createAccountKeys();
  const end = keys.start();
  await settle();
  // Not awaited yet, as it can't finish before `late.tell()`.
  const revealed = keys.reveal(1);
  end();
  late.tell();
  await revealed;
  expect(keys.view.getState()).toMatchObject({ revealed: null, data: null, busy: false });
});

it('takes no second press, and keeps the list when a change is refused', async () => {
  const { now, sent, rename, script } = await open({
    accountListKeys: pagesOf({}),
    accountRenameKey: () => refusal('invalid_key_name'),
  });
  const both = await Promise.all([rename(1, 'a'), rename(1, 'a')]);
  // Both give undefined for different reasons: the first was refused, the second never began. The
  // count of calls below shows that one was sent.
  expect(both).toEqual([undefined, undefined]);
  expect(sent('accountRenameKey')).toHaveLength(1);
  expect(now()).toMatchObject({ error: 'invalid_key_name', data: { page: 1 } });
  // A refusal for want of a sign-in drops the list, whereas the invalid name above left page 1 in
  // place.
  script.accountRenameKey = () => refusal('auth_required');
  await rename(1, 'a');
  expect(now()).toMatchObject({ error: 'auth_required', data: null });
});

// The selected key must itself be usable. In the second case one key is selected and another is
// usable, which still counts as missing.
it.each([
  [[{}, { selected: true, usable: true }], 'ready'],
  [[{ selected: true }, { usable: true }], 'missing'],
  [[], 'missing'],
])('of the keys %j, says whether the agent has one that works', async (keys, readiness) => {
  const listKeys = async (page?: number) => pagesOf(...keys)(page);
  expect(await keyReadiness({ listKeys }, 7)).toBe(readiness);
  // The pages belong to user 7, so asking for user 8 yields no verdict.
  expect(await keyReadiness({ listKeys }, 8)).toBe('unknown');
});
