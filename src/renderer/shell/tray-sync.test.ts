/*
 * Checks that the tray hears nothing before the page is ready, and nothing of other fields or
 * after the stop.
 */
import { expect, it } from 'vitest';
import { createPage } from '#test/page-store';
import { syncTray } from './tray-sync.ts';

it('tells the tray what is pinned and archived, once the page knows it', async () => {
  const page = createPage();
  const told = () => page.sent('traySetSessionPreferences');
  const stop = syncTray(page.store);
  await Promise.resolve();
  expect(told()).toEqual([]);

  // The state is read only when the microtask runs, so both updates end in a single message.
  page.store.setState({ ready: true });
  page.store.setState({
    sessionMeta: { s: { pinned: true } },
    projectMeta: { '/gone': { archived: true }, '/here': {} },
    sessionView: { ...page.state().sessionView, sort: 'manual' },
  });
  await Promise.resolve();
  const preferences = {
    sessionMeta: { s: { pinned: true } },
    archivedProjectPaths: ['/gone'],
    sort: 'recent',
  };
  expect(told()).toEqual([[preferences]]);

  // The messages are not watched, and the later change comes after the subscription ended.
  page.store.setState({ messages: [] });
  stop();
  page.store.setState({ sessionMeta: {} });
  await Promise.resolve();
  expect(told()).toHaveLength(1);
});
