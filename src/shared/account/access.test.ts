/*
 * Checks `accountAccess` row by row at the fixed time 100, each snapshot with the access it should
 * give.
 */
import { expect, it } from 'vitest';
import { accountAccess } from './access.ts';

const user = { id: 1 };
const active = { status: 'active' };

// A start may lie up to 300 ahead, so 399 passes and 401 does not. The end is exclusive: 100 < 100
// fails. In the last row the empty `payments` takes precedence over the paid `payment`.
it.each([
  [{}, 'login'],
  [{ user }, 'unavailable'],
  [{ user, loadError: 'x', subscriptions: [active] }, 'unavailable'],
  [{ user, subscriptions: [] }, 'subscribe'],
  [{ user, subscriptions: [active] }, 'subscribed'],
  [{ user, subscriptions: [{ ...active, startsAt: 100, expiresAt: 101 }] }, 'subscribed'],
  [{ user, subscriptions: [{ ...active, expiresAt: 100 }] }, 'subscribe'],
  [{ user, subscriptions: [{ ...active, startsAt: 399 }] }, 'subscribed'],
  [{ user, subscriptions: [{ ...active, startsAt: 401 }] }, 'subscribe'],
  [{ user, subscriptions: [{ status: 'unknown' }] }, 'unavailable'],
  [{ user, subscriptions: [], payment: { state: 'paid' } }, 'unavailable'],
  [{ user, subscriptions: [], payments: [], payment: { state: 'paid' } }, 'subscribe'],
])('at 100, the account %j is at "%s"', (snapshot, access) => {
  expect(accountAccess(snapshot, 100)).toBe(access);
});
