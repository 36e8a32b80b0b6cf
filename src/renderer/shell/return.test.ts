/*
 * Runs the two helpers of `return.ts` against page stores made by `createPage`, without drawing
 * anything. The first test fires the focus event and looks at both the state and the requests that
 * went out. The second makes three pages in a row that share `sessionStorage`, so what one page
 * noted is what the next one reads, and its steps have to stay in this order.
 */
import { expect, it } from 'vitest';
import { changeDraft, HOME_DRAFT_KEY } from '#renderer/store';
import type { PlanProposal } from '#shared/chat';
import { createPage, session } from '#test/page-store';
import { acknowledgeOnReturn, keepSessionInView } from './return.ts';

it('sees what ended in the session on screen when the user comes back, and nothing else', async () => {
  const page = createPage({ notificationMarkRead: () => ({ ok: true }) });
  await page.list(session('a'), session('b'));
  await page.state().selectSession('a');
  page.store.setState({ ready: true });
  for (const sessionId of ['a', 'b']) {
    const createdAt = new Date().toISOString();
    page
      .state()
      .receiveNotification({ id: `of ${sessionId}`, sessionId, kind: 'task.completed', createdAt });
  }

  const stop = acknowledgeOnReturn(page.store);
  window.dispatchEvent(new Event('focus'));
  // The listener does not wait for the mark to be stored, so the count is polled until one of the
  // two is left.
  await expect.poll(() => page.state().unreadNotificationCount).toBe(1);
  expect(page.state().sessionOutcomes).toEqual({ b: 'completed' });
  expect(page.sent('notificationMarkRead')).toEqual([[{ id: 'of a' }]]);
  stop();
});

it('shows the session again that was in view when the page was loaded anew', async () => {
  const first = createPage({});
  await first.list(session('a'), session('b'));
  await keepSessionInView(first.store)();
  expect(first.state().activeSessionId).toBeUndefined();
  await first.state().selectSession('b');

  const next = createPage({});
  await next.list(session('a'), session('b'));
  await keepSessionInView(next.store)();
  expect(next.state().activeSessionId).toBe('b');

  // The start brings back what was begun on the home screen, and may lead to a plan that waits.
  const last = createPage({});
  await last.list(session('a'), session('b'));
  const goBack = keepSessionInView(last.store);
  // The draft is there before `ready` turns true, so it counts as restored text and not as a task
  // the user has begun.
  changeDraft(HOME_DRAFT_KEY, { text: 'half a thought' });
  last.store.setState({ ready: true });
  await goBack();
  expect(last.state().activeSessionId).toBe('b');
  await last.state().selectSession('a');
  last.store.setState({ pendingPlans: { a: {} as PlanProposal } });
  await goBack();
  expect(last.state().activeSessionId).toBe('b');
});
