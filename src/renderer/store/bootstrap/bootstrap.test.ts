/*
 * Runs `bootstrap` on a page whose answers each test scripts, then checks what ended up in the
 * store. Tests about overlapping work hold one answer back with `signal`, act on the store while
 * the start is waiting, and let it go on with `tell` before awaiting it. They wait for `ready` or
 * for a sent request first, so that the change falls in the intended phase of the start.
 */
import { expect, it, vi } from 'vitest';
import type { PlanProposal } from '#shared/chat';
import { createPage, session, signal } from '#test/page-store';

/**
 * Plans are pending unless `more` says otherwise, since it is spread last. The document is named
 * after the session, so that a tab shows whose plan it belongs to.
 */
const plan = (sessionId: string, more: Partial<PlanProposal> = {}) =>
  ({
    id: `plan-${sessionId}`,
    sessionId,
    status: 'pending',
    kind: 'plan',
    artifact: { relativePath: `${sessionId}.md` },
    createdAt: '2026-01-01T00:00:00Z',
    updatedAt: '2026-01-01T00:00:00Z',
    ...more,
  }) as PlanProposal;

it('starts with areas that are still to come, and with an empty draft', async () => {
  const page = createPage({
    sessionList: () => ({ sessions: [session('a', { mode: 'plan' })] }),
    projectGet: () => ({ workspace: { path: '/work/', name: 'work' } }),
  });
  await page.state().bootstrap();
  expect(page.state()).toMatchObject({
    ready: true,
    healthOk: true,
    error: null,
    plugins: [],
    pluginViews: [],
    planningStates: { a: 'planning' },
    activeProjectPath: '/work/',
    openProjectPaths: ['/work/'],
    page: 'chat',
    navStack: [{ page: 'chat' }],
  });
  // Checked apart from the rest: no plan waits, so the start ends in a draft and selects none of
  // the listed sessions.
  expect(page.state().activeSessionId).toBeUndefined();
});

it('tells why it could not start, in the language of the settings, and starts when asked again', async () => {
  const page = createPage({
    settingsGet: () => ({ language: 'de' }),
    // Settings are requested apart from the snapshot and the list, so the failure path can still
    // store the language.
    sessionList: () => {
      throw new Error('host unavailable');
    },
  });
  await page.state().bootstrap();
  expect(page.state()).toMatchObject({
    ready: true,
    healthOk: false,
    error: 'host unavailable',
    settings: { language: 'de' },
  });
  // The second run stores `error: null` through the version check, which clears the message of the
  // first.
  page.script.sessionList = () => ({ sessions: [] });
  await page.state().bootstrap();
  expect(page.state()).toMatchObject({ healthOk: true, error: null });
});

it('says so when the application is of another version', async () => {
  const page = createPage();
  const { appGetVersion } = page.script;
  page.script.appGetVersion = () => ({ ...appGetVersion?.(), protocolVersion: 12 }) as never;
  await page.state().bootstrap();
  // A mismatch is no failed start: `healthOk` keeps the answered value and only the error fields
  // tell of it.
  expect(page.state()).toMatchObject({
    healthOk: true,
    error: 'Protocol mismatch: UI 11 vs app 12',
    errorCode: 'PROTOCOL_MISMATCH',
  });
});

it('shows the first plan that waits for an answer, with its document', async () => {
  // The plans come in the order b, a and the sessions in the order a, b, so selecting b proves
  // that the order of the plans decides.
  const page = createPage({ plansPending: () => ({ plans: [plan('b'), plan('a')] }) });
  await page.list(session('a'), session('b'));
  await page.state().bootstrap();
  const { activeSessionId, planningStates, workPanelTabs, workPanelContexts } = page.state();
  expect(activeSessionId).toBe('b');
  expect(planningStates).toEqual({ a: 'awaiting_approval', b: 'awaiting_approval' });
  expect(workPanelTabs).toMatchObject([{ kind: 'file', resource: 'b.md' }]);
  // The other waiting plan has its document opened too, kept in the context of its own session.
  expect(workPanelContexts.a?.tabs).toMatchObject([{ resource: 'a.md' }]);
});

it('lets one begin before the sessions are listed, and takes none for missing meanwhile', async () => {
  const list = signal();
  const page = createPage({
    sessionList: () => list.told.then(() => ({ sessions: [session('blank'), session('b')] })),
  });
  const started = page.state().bootstrap();
  await vi.waitFor(() => expect(page.state().ready).toBe(true));
  // No plan waits and no session is known, so the page is ready while the list is still pending.
  expect(page.state()).toMatchObject({ areSessionsPending: true, sessions: [] });
  const begun = page.state().newSession({ projectPath: null });
  list.tell();
  await Promise.all([started, begun]);
  expect(page.state()).toMatchObject({ areSessionsPending: false, activeSessionId: 'blank' });
  // The new session turned out to be the listed `blank` one, so nothing had to be created.
  expect(page.sent('sessionCreate')).toEqual([]);
});

it('leaves who has opened a session at once where they are', async () => {
  const views = signal();
  // Holding back the plugin views keeps open the gap in which the start watches whether the user
  // moves.
  const page = createPage({ pluginViews: () => views.told.then(() => []) });
  await page.list(session('a'));
  const started = page.state().bootstrap();
  await vi.waitFor(() => expect(page.state().ready).toBe(true));
  await page.state().selectSession('a');
  views.tell();
  await started;
  expect(page.state().activeSessionId).toBe('a');
});

it('keeps a notification that arrives while the list of them is read', async () => {
  const list = signal();
  const page = createPage();
  page.script.notificationList = async () => {
    // Read before the wait, so the answer is the old list without the notification that arrives in
    // between.
    const told = page.state().notifications;
    await list.told;
    return { notifications: told, unreadCount: told.length };
  };
  const started = page.state().bootstrap();
  await vi.waitFor(() => expect(page.sent('notificationList')).toHaveLength(1));
  const createdAt = '2026-01-01T00:00:00Z';
  page.state().receiveNotification({ id: 'n', sessionId: 's', kind: 'task.failed', createdAt });
  list.tell();
  await started;
  expect(page.state()).toMatchObject({
    notifications: [{ id: 'n' }],
    sessionOutcomes: { s: 'failed' },
  });
});

it('keeps what is told of plans while those that wait are read', async () => {
  const slow = signal();
  const page = createPage({
    plansPending: () => ({ plans: [plan('a'), plan('b')] }),
    // The slow health answer keeps the whole snapshot waiting, though the plans are already read.
    appHealth: () => slow.told.then(() => ({ ok: true })),
  });
  await page.list(session('a'), session('b'), session('c'));
  const started = page.state().bootstrap();
  await vi.waitFor(() => expect(page.sent('plansPending')).toHaveLength(1));
  page.state().handlePlansChanged({ sessionId: 'a', state: 'inactive' });
  const proposal = plan('c');
  page.state().handlePlansChanged({ sessionId: 'c', state: 'awaiting_approval', proposal });
  slow.tell();
  await started;
  // Of the plans read, a is dropped because newer word of it came, b stays, and c is known only
  // from the event.
  expect(Object.keys(page.state().pendingPlans).sort()).toEqual(['b', 'c']);
  expect(page.state().planningStates).toMatchObject({ a: 'inactive', c: 'awaiting_approval' });
});

it('lets the latest start win', async () => {
  const slow = signal();
  const page = createPage();
  page.script.appHealth = async () => {
    await slow.told;
    return { ok: false };
  };
  const first = page.state().bootstrap();
  // The first run has asked for health before its first wait, so this answer serves the second.
  // The late `ok: false` must then change nothing.
  page.script.appHealth = () => ({ ok: true });
  await page.state().bootstrap();
  slow.tell();
  await first;
  expect(page.state().healthOk).toBe(true);
});
