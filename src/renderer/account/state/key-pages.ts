/*
 * Walks through the pages of a user's API keys, either to put a key to use or to tell whether a
 * working one is selected. Both walks check after each request that the caller still wants the
 * answer, and that the page belongs to the expected user and number. Activation reports a mismatch
 * as a changed session; the readiness check answers unknown.
 */
import type { accountApi } from '#renderer/store';
import type { AccountKey, AccountKeyPage } from '#shared/account';
import type { AccountResult } from '#shared/ipc';

type KeyClient = Pick<typeof accountApi, 'listKeys' | 'useKey'>;

const CHANGED = { ok: false, code: 'session_changed', message: 'account.unavailable' } as const;

/**
 * An empty list still has one page. 21 keys at 10 a page make 3.
 */
export const pageCount = ({ total, pageSize }: AccountKeyPage) =>
  Math.max(1, Math.ceil(total / pageSize));

/**
 * Has the agent work with the first key that can be used, unless one is selected already. Answers
 * the page on which that key is.
 */
export async function activateFirstUsableKey(
  client: KeyClient,
  firstPage: AccountKeyPage,
  isCurrent: () => boolean,
): Promise<AccountResult<{ page: AccountKeyPage; activated: boolean }>> {
  const { userId } = firstPage;
  let found: { id: number; on: number } | undefined;
  for (let number = 1; number <= pageCount(firstPage); number += 1) {
    if (!isCurrent()) return CHANGED;
    let page = firstPage;
    // The page the caller already holds is not requested again, whichever number it has.
    if (number !== firstPage.page) {
      const answer = await client.listKeys(number);
      if (!isCurrent()) return CHANGED;
      if (!answer.ok) return answer;
      page = answer.value;
    }
    if (page.userId !== userId || page.page !== number) return CHANGED;
    // A selected key ends the search even if it is not usable, and also when an earlier page had a
    // usable one. That is why nothing is activated before the last page has been seen.
    if (page.items.some(({ selected }) => selected)) {
      return { ok: true, value: { page, activated: false } };
    }
    const usable = page.items.find((key) => key.usable);
    // Keeps the earliest usable key; later pages are still searched for a selected one.
    if (usable) found ??= { id: usable.id, on: number };
  }
  if (!found) return { ok: true, value: { page: firstPage, activated: false } };

  if (!isCurrent()) return CHANGED;
  // Called without its client, so useKey must not rely on `this`.
  const { useKey: activate } = client;
  const used = await activate(found.id);
  if (!isCurrent()) return CHANGED;
  if (!used.ok) return used;
  // The page read before still shows the key as not selected, so it is read again.
  const listed = await client.listKeys(found.on);
  if (!isCurrent()) return CHANGED;
  if (!listed.ok) return listed;
  if (listed.value.userId !== userId) return CHANGED;
  return { ok: true, value: { page: listed.value, activated: true } };
}

export const isWorkingKey = ({ selected, usable }: AccountKey) => selected && usable;

/** More than any account has: who answers pages without end is not believed. */
const MAX_PAGES = 100_000;

/** Whether the agent has a key that works. */
export async function keyReadiness(
  client: Pick<KeyClient, 'listKeys'>,
  userId: number,
  isCurrent: () => boolean = () => true,
): Promise<'ready' | 'missing' | 'unknown'> {
  try {
    for (let number = 1; number <= MAX_PAGES && isCurrent(); number += 1) {
      const answer = await client.listKeys(number);
      if (!isCurrent() || !answer.ok) return 'unknown';
      const { value: page } = answer;
      const isExpected = page.userId === userId && page.page === number && page.pageSize > 0;
      if (!isExpected) return 'unknown';
      if (page.items.some(isWorkingKey)) return 'ready';
      // Missing is only certain once the pages cover the total: with 25 keys at 10 a page, after
      // page 3.
      if (number * page.pageSize >= page.total) return 'missing';
      // An empty page before the total is reached contradicts it, so nothing can be concluded.
      if (page.items.length === 0) return 'unknown';
    }
  } catch {
    // A failed request leaves the state unknown.
  }
  return 'unknown';
}
