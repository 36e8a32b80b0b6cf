/*
 * Runs the catalog's actions on a page store, with the handlers given to `createPage` answering
 * for the main process. Where order matters, a `signal` holds an answer back while the test
 * changes something, and the state is checked once the answer has been told. The requests counted
 * by `page.sent` show which loads were shared or skipped.
 */
import { describe, expect, it, vi } from 'vitest';
import type { NotificationRecord } from '#shared/host';
import type { ModelListResult } from '#shared/ipc';
import type { ProviderRow } from '#shared/models';
import { createPage, session, signal } from '#test/page-store';

/**
 * Takes a single digit, as the 0 before it is fixed. The times must lie before the real clock's,
 * because clearing covers what was created up to `Date.now()`.
 */
const hour = (number: number) => `2026-01-01T0${number}:00:00.000Z`;
const note = (id: string, more: Partial<NotificationRecord> = {}): NotificationRecord => ({
  id,
  sessionId: `of ${id}`,
  kind: 'task.completed',
  createdAt: hour(1),
  ...more,
});
const inbox = (...notifications: NotificationRecord[]) => ({
  notifications,
  unreadCount: notifications.filter(({ readAt }) => !readAt).length,
});

describe('notifications', () => {
  it('that arrive while the list is read stay in it', async () => {
    const answer = signal<ReturnType<typeof inbox>>();
    const page = createPage({ notificationList: () => answer.told });
    const refreshed = page.state().refreshNotifications();
    expect(page.state().receiveNotification(note('new', { kind: 'task.failed' }))).toBe(true);
    // The same id again is refused, although its kind differs, so the outcome below stays
    // `failed`.
    expect(page.state().receiveNotification(note('new'))).toBe(false);
    // The empty list was asked for before the notification came. Applied, it would wipe it out;
    // the raised generation makes the store drop it.
    answer.tell(inbox());
    await refreshed;
    expect(page.state()).toMatchObject({
      notifications: [{ id: 'new' }],
      unreadNotificationCount: 1,
      sessionOutcomes: { 'of new': 'failed' },
    });
  });

  it('that were read or cleared here stay so, whatever the main process still says', async () => {
    const [first, second] = [note('a'), note('b')];
    const page = createPage({
      notificationList: () => inbox(first, second),
      notificationMarkRead: () => ({ ok: true }),
      notificationClear: () => ({ ok: true }),
    });
    await page.state().refreshNotifications();
    await page.state().markNotificationRead('a');
    expect(page.state().sessionOutcomes).toEqual({ 'of b': 'completed' });
    // The handler still reports both as unread. Of its count of 2, the one marked here is taken
    // off, which leaves 1.
    await page.state().refreshNotifications();
    expect(page.state().unreadNotificationCount).toBe(1);
    await page.state().clearNotifications();
    expect(page.state()).toMatchObject({
      notifications: [],
      unreadNotificationCount: 0,
      sessionOutcomes: {},
    });
    // Its id is no longer listed, so only the time of clearing can keep it out.
    expect(page.state().receiveNotification(first)).toBe(false);
  });

  it('that could not be marked show as they are stored', async () => {
    const page = createPage({
      notificationList: () => inbox(note('a')),
      notificationMarkAllRead: () => {
        throw new Error('offline');
      },
    });
    await page.state().refreshNotifications();
    // The error reaches the caller, and no mark is left behind that would hide the unread
    // notification in later lists.
    await expect(page.state().markAllNotificationsRead()).rejects.toThrow('offline');
    expect(page.state().unreadNotificationCount).toBe(1);
  });

  it('that cannot be marked as read lead to their session all the same', async () => {
    const page = createPage({
      notificationList: () => inbox(note('a', { sessionId: 's' })),
      notificationMarkRead: () => {
        throw new Error('offline');
      },
    });
    await page.list(session('s'));
    await page.state().refreshNotifications();
    await page.state().openNotification('a');
    expect(page.state().activeSessionId).toBe('s');
  });
});

it('keeps what is changed of a session while the providers are read', async () => {
  const models = signal<ModelListResult>();
  const page = createPage({ providersListModels: () => models.told });
  await page.list(session('s', { permissionMode: 'ask' }));
  await page.state().selectSession('s');
  const refreshed = page.state().refreshProviders();
  // The models are asked for only after the sessions have been read, so the change below falls
  // between that reading and the last write of `refreshProviders`.
  await vi.waitFor(() => expect(page.sent('providersListModels')).toHaveLength(1));
  await page.state().configureActiveSession({ permissionMode: 'auto' } as never);
  models.tell({ models: [], source: 'cache' });
  await refreshed;
  expect(page.state().sessions[0]?.permissionMode).toBe('auto');
});

describe('the models of a provider', () => {
  const models = (source: ModelListResult['source'], ...ids: string[]): ModelListResult => ({
    source,
    models: ids.map((modelId) => ({ modelId })),
  });

  it.each([
    ['those of the endpoint', models('cache', 'old'), models('remote', 'new'), ['new']],
    ['those that are known when nobody answers', models('cache', 'old'), undefined, ['old']],
    [
      'not the guesses, where more is known',
      models('cache', 'old'),
      models('fallback', 'x'),
      ['old'],
    ],
    ['the guesses where nothing is known', models('cache'), models('fallback', 'x'), ['x']],
  ])('are %s', async (_, cached, latest, shown) => {
    const page = createPage({
      providersListModels({ source }) {
        const answer = source === 'cache' ? cached : latest;
        // Nobody answering is a failed request. The load takes it as no answer and leaves the
        // cached models in place.
        if (!answer) throw new Error('offline');
        return answer;
      },
    });
    const { loadProviderModels } = page.state();
    // The second call joins the load of the first, and the third finds the provider refreshed
    // already. Three calls thus send two requests: one for the cache, one for the refresh.
    await Promise.all([loadProviderModels('p'), loadProviderModels('p')]);
    await loadProviderModels('p');
    expect(page.state().providerModels.p?.map(({ modelId }) => modelId)).toEqual(shown);
    expect(page.sent('providersListModels')).toHaveLength(2);
  });

  it('are read again after the providers were', async () => {
    const known = models('cache', 'old');
    const page = createPage({
      providersList: () => ({ providers: [{ id: 'p' } as ProviderRow] }),
      providersListModels: ({ source }) => (source === 'cache' ? known : models('remote', 'new')),
    });
    await page.state().loadProviderModels('p');
    await page.state().refreshProviders();
    expect(page.state().providerModels).toEqual({ p: known.models });
    await page.state().loadProviderModels('p');
    // The first load sends two, the reading of the providers one for the cache, and the last load
    // only a refresh, since models are there by then: 2 + 1 + 1 = 4.
    expect(page.sent('providersListModels')).toHaveLength(4);
  });
});

it('shows a plugin that comes while the list of them is read', async () => {
  const list = signal();
  const plugins: { id: string }[] = [{ id: 'a' }];
  const page = createPage();
  page.script.pluginList = async () => {
    // Copied before the wait, so the first run answers without the plugin that is added meanwhile.
    const read = { plugins: [...plugins] };
    await list.told;
    return read as never;
  };
  const early = page.state().refreshPlugins();
  plugins.push({ id: 'b' });
  // Called while the first run is waiting, this gets a second run, whose copy holds both plugins.
  const told = page.state().refreshPlugins();
  list.tell();
  await Promise.all([early, told]);
  expect(page.state().plugins).toMatchObject([{ id: 'a' }, { id: 'b' }]);
});
