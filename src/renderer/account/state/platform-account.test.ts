/*
 * Runs the account store of a view against a scripted window bridge and checks what it shows while
 * readings, actions and sign-outs overlap. A test replaces entries of the script to change later
 * answers, and holds an answer back with a signal until it tells. Time is moved by hand, so the
 * polling can be counted exactly.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { ACCOUNT_SIGNED_OUT_EVENT, accountEpoch, announceAccountSignedOut } from '#renderer/store';
import type { AccountSnapshot, PaymentState } from '#shared/account';
import { answer, isolateViews, refusal, settle } from '#test/account-views';
import { signal } from '#test/page-store';
import { installWindowBridge, type Script } from '#test/window-bridge';
import { createPlatformAccount } from './platform-account.ts';

const user = { id: 7, username: 'ada', email: '', group: 'g', quota: 0 };
const signedOut = { user: null, plans: [], payments: [] } as unknown as AccountSnapshot;
const signedIn = { ...signedOut, user, plans: [{ id: 1 }] } as AccountSnapshot;

isolateViews();

/**
 * Starts an account and lets its first reading finish. `now` gives the current state of the view,
 * and the account is stopped when the test ends.
 */
async function open(script: Script = {}) {
  const bridge = installWindowBridge({ accountSnapshot: () => answer(signedIn), ...script });
  const account = createPlatformAccount();
  onTestFinished(account.start());
  await settle();
  return { ...bridge, ...account, now: account.view.getState };
}

it('keeps on show what is on sale while it asks again', async () => {
  const full = signal();
  const { now, script } = await open();
  // A reading asks twice, first for the local snapshot and then for the full one. Only the full
  // answer is held back, so the state in between can be seen.
  script.accountSnapshot = async (scope) => {
    if (scope === 'local') return answer({ ...signedIn, plans: [] });
    await full.told;
    return answer({ ...signedIn, plans: [] });
  };
  window.dispatchEvent(new Event('focus'));
  await settle();
  // The local answer came with no plans, yet the plan read before stays until the full answer
  // replaces it.
  expect(now().snapshot?.plans).toHaveLength(1);
  full.tell();
  await settle();
  expect(now().snapshot?.plans).toHaveLength(0);
});

it('does one thing at a time, and says why it failed rather than what failed since', async () => {
  const { now, run, script } = await open();
  const login = signal();
  const first = run(async () => {
    await login.told;
    return refusal('x', 'Wrong password');
  });
  const second = vi.fn();
  // Refused at once instead of queued: the first action still waits for its signal.
  expect(await run(second)).toBeUndefined();
  expect(second).not.toHaveBeenCalled();
  expect(now().busy).toBe(true);
  // The reading that follows the failed action brings an error of its own, which must not cover
  // "Wrong password".
  script.accountSnapshot = () => answer({ ...signedOut, loadError: 'account.unavailable' });
  login.tell();
  await first;
  expect(now()).toMatchObject({ busy: false, error: 'Wrong password' });
});

it('asks once more when the session has just changed', async () => {
  let times = 0;
  const { now } = await open({
    accountSnapshot: (scope) => {
      if (scope === 'local') return answer(signedIn);
      // Counts full readings only. The first is refused with a session code, which makes the store
      // ask a second time within the same reading.
      times += 1;
      return times === 1 ? refusal('session_changed', 'changed') : answer(signedOut);
    },
  });
  expect(now()).toMatchObject({ snapshot: { user: null }, error: '', checking: false });
});

it('tells why something has failed until something else is done', async () => {
  const { now, run, refresh } = await open();
  await run(async () => refusal('x', 'The order got lost'));
  window.dispatchEvent(new Event('focus'));
  // Covers the reading on focus and two polls, at 60 and 120 seconds. They succeed, but a reading
  // does not clear the failure of an action.
  await vi.advanceTimersByTimeAsync(130_000);
  // The account is as well known as ever.
  expect(now()).toMatchObject({ error: 'The order got lost', readError: '' });
  // A refresh runs as an action, and starting one clears the last failure.
  await refresh();
  expect(now().error).toBe('');
});

it('waits for a sign-in whose view was closed, and shows who has signed in', async () => {
  const login = signal();
  const { run, script } = await open({ accountSnapshot: () => answer(signedOut) });
  void run(async () => {
    await login.told;
    script.accountSnapshot = () => answer(signedIn);
    return answer(undefined);
  });
  // A second account opened while the first one's action is still running. It shows itself busy
  // and holds off its own full reading until that action is over.
  const later = createPlatformAccount();
  onTestFinished(later.start());
  await settle();
  expect(later.view.getState()).toMatchObject({ busy: true, snapshot: null });
  login.tell();
  await settle();
  expect(later.view.getState()).toMatchObject({ busy: false, error: '', snapshot: { user } });
});

describe('after a sign-out', () => {
  it('elsewhere, shows nobody, whatever answers arrive late', async () => {
    const late = signal();
    const { now, run, script } = await open();
    script.accountSnapshot = async () => {
      await late.told;
      return answer(signedIn);
    };
    // Puts a reading under way, and the action below joins it. Both get their answers only after
    // the sign-out and must be dropped.
    window.dispatchEvent(new Event('focus'));
    const bought = run(async () => {
      await late.told;
      return answer('an order');
    });
    announceAccountSignedOut();
    late.tell();
    // The order did go through, but its result belongs to a session that has ended, so the caller
    // gets nothing.
    expect(await bought).toBeUndefined();
    await settle();
    expect(now()).toMatchObject({ snapshot: { user: null, plans: [] }, busy: false });
  });

  // When the logout is refused, the local snapshot decides: without a user the sign-out counts as
  // done, with one it does not.
  it.each([
    ['is over although the clearing up failed', signedOut, true],
    ['is not over while somebody is signed in', signedIn, false],
  ])('that was refused, it %s', async (_, left, isOver) => {
    const { now, logout, script } = await open();
    const [epoch, heard] = [accountEpoch(), vi.fn()];
    window.addEventListener(ACCOUNT_SIGNED_OUT_EVENT, heard);
    script.accountLogout = () => refusal('x', 'Not all could be cleared');
    script.accountSnapshot = () => answer(left);
    await logout();
    expect(now().snapshot?.user ?? null).toEqual(isOver ? null : user);
    // The refusal is told in both cases, even where the user is signed out.
    expect(now().error).not.toBe('');
    // A finished sign-out raises the epoch by one and is announced once; otherwise neither
    // happens.
    expect([accountEpoch() - epoch, heard.mock.calls.length]).toEqual(isOver ? [1, 1] : [0, 0]);
  });
});

it('looks after an order every five seconds, and reads the providers once it has a key', async () => {
  let state: PaymentState = 'pending';
  const { sent } = await open({
    accountSnapshot: () =>
      answer({ ...signedIn, payments: [{ id: 'o', state }] } as unknown as AccountSnapshot),
    providersList: () => ({ providers: [] }),
    sessionList: () => ({ sessions: [] }),
    settingsGet: () => ({}),
    appGetOnboarding: () => ({ showChecklist: false, steps: [] }),
  });
  // Each reading sends two requests, the local and the full one, hence the half.
  const readings = () => sent('accountSnapshot').length / 2;
  await vi.advanceTimersByTimeAsync(10_000);
  // The first reading, then one after 5 and one after 10 seconds.
  expect(readings()).toBe(3);
  state = 'configured';
  await vi.advanceTimersByTimeAsync(5_000);
  // This fourth reading finds the order configured, and the pace drops to one reading a minute.
  expect(readings()).toBe(4);
  await vi.advanceTimersByTimeAsync(59_000);
  expect(readings()).toBe(4);
  await vi.advanceTimersByTimeAsync(61_000);
  // 59 and 61 seconds make two full minutes, so two more readings.
  expect(readings()).toBe(6);
  // The later readings find the same configured order, which is known by then, so the providers
  // are not read again.
  expect(sent('providersList')).toHaveLength(1);
});
