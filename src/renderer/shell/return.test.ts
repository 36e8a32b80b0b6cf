import { expect, it } from 'vitest';
import { createPage, session } from '#test/page-store';
import { acknowledgeOnReturn } from './return.ts';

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
  await expect.poll(() => page.state().unreadNotificationCount).toBe(1);
  expect(page.state().sessionOutcomes).toEqual({ b: 'completed' });
  expect(page.sent('notificationMarkRead')).toEqual([[{ id: 'of a' }]]);
  stop();
});
