/*
 * Tests the notifications through the same requests and events that the application uses, with a
 * fake host-core and fake system notifications. `setUp` registers the handlers on a fresh
 * application and hands out the fakes; `show` sends the request a page would send and answers
 * whether something appeared. Unless a test passes another id, each `show` is about the same id,
 * so a second call also checks what is remembered of the first.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { SessionWindow } from '#shared/chat';
import type { NativeNotificationRequest } from '#shared/ipc';
import { openApplication } from '#test/application';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { registerNotificationIpc, shouldCreateTaskNotification } from './index.ts';

const task = (fields: Partial<NativeNotificationRequest> = {}): NativeNotificationRequest => ({
  id: 'n',
  sessionId: 's',
  kind: 'task',
  title: 'Task completed',
  ...fields,
});

let application: ReturnType<typeof openApplication>;
beforeEach(() => {
  application = openApplication();
});
afterEach(() => application.close());

/** The application with another one in front of it. */
async function setUp() {
  const { shell, state } = application;
  const window = await application.window();
  // Visible but not focused: with the window in front, notifications of tasks would be held back
  // and most tests would see none.
  window.change({ visible: true, focused: false });
  // `notification.clear` is refused on purpose, while the other two changes succeed; one test
  // needs the difference.
  const host = createFakeHost({
    'notification.markRead': { ok: true },
    'notification.markAllRead': { ok: true },
    'notification.clear': { ok: false },
    'session.get': { session: { id: 's', title: 'Ships' } as SessionWindow },
    'plugins.list': {
      plugins: [{ id: 'wexa.browser', name: 'Browser', enabled: true, bundled: true }],
    },
  });
  const { registrar, invoke } = createRequests();
  const sendToRenderer = vi.fn();
  // Claims success without opening a window, so a click goes on to tell the page.
  const showPage = vi.fn(async () => true);
  const { notifications } = shell;
  registerNotificationIpc({
    registrar,
    backends: fakeBackends(() => host),
    state,
    notifications,
    events: application.events,
    sendToRenderer,
    showPage,
  });
  const show = async (request?: Partial<NativeNotificationRequest>) =>
    (await invoke('notificationShowNative', task(request))).shown;
  return {
    window,
    invoke,
    show,
    shown: notifications.all,
    notifications,
    sendToRenderer,
    showPage,
  };
}

// The columns `task` and `interactive` say whether the system shows that kind, `news` whether the
// inbox should take the task. Looking at another session silences the system for tasks only.
it.each([
  { focused: true, viewed: 's', task: false, interactive: false, news: false },
  { focused: true, viewed: 'other', task: false, interactive: true, news: true },
  { focused: true, viewed: null, task: false, interactive: true, news: true },
  { focused: false, viewed: 's', task: true, interactive: true, news: true },
])('tells what the user does not see: %j', async ({ focused, viewed, news, ...expected }) => {
  const { window, invoke, show } = await setUp();
  window.change({ focused });
  await invoke('notificationSetViewingSession', { sessionId: viewed });
  expect(await show({ kind: 'task' })).toBe(expected.task);
  // Uses the id of the task just shown. It still appears in the last row, since each kind keeps
  // its own record.
  expect(await show({ kind: 'interactive' })).toBe(expected.interactive);
  expect(shouldCreateTaskNotification(application.state, 's')).toBe(news);
});

it('brings the window forward on a click, and names the session', async () => {
  const { window, show, shown, sendToRenderer } = await setUp();
  await show();
  window.minimize();
  shown[0]?.clicked.emit();
  expect(window).toMatchObject({ isMinimized: false, isVisible: true });
  expect(sendToRenderer.mock.calls).toEqual([
    ['notificationActivated', { id: 'n', sessionId: 's' }],
  ]);
  // The click has settled this id, so it is refused although the notification is no longer
  // followed.
  expect(await show()).toBe(false);
});

it('calls the user by itself while there is no page', async () => {
  const { events, state } = application;
  const { window, shown, showPage, sendToRenderer } = await setUp();
  const news = { id: 'n', sessionId: 's', sessionTitle: 'Ships', kind: 'task.completed' } as const;
  const request = {
    requestId: 'r',
    sessionId: 's',
    toolCallId: 'c',
    toolName: 'plugin_wexa_browser_page',
  };
  const event = {
    type: 'tool_permission_request',
    request: { ...request, argsPreview: '', risk: 'low', reason: '' },
  } as const;
  const tell = () => {
    events.notifications.emit({ notification: { ...news, createdAt: new Date().toISOString() } });
    events.agent.emit({ envelope: { sessionId: 's', ts: 0, event }, origin: 'desktop' });
  };
  // The first round meets an open page and must show nothing; the count of two below belongs to
  // the round after `destroy`.
  tell();
  window.destroy();
  tell();
  // The question waits for two answers of host-core, so it arrives later than the task, which is
  // shown at once. That also fixes the order of the titles.
  await vi.waitFor(() => expect(shown).toHaveLength(2));
  expect(shown.map(({ title }) => title)).toEqual([
    'Ships finished',
    expect.stringContaining('Ships'),
  ]);
  // The name "Browser" comes from the list of plugins, not from the name of the tool.
  expect(shown[1]?.body).toContain('Browser · page');
  shown[0]?.clicked.emit();
  await vi.waitFor(() => expect(sendToRenderer).toHaveBeenCalledOnce());
  expect(showPage).toHaveBeenCalledOnce();
  // No window came back, so the click went through `showPage` rather than `bringForward`.
  expect(state.mainWindow).toBeNull();

  const goesOn = { type: 'tool_update', toolCallId: 'c' } as const;
  // An update of tool call "c" means that its question was answered, so the notification is
  // withdrawn without a click.
  events.agent.emit({ envelope: { sessionId: 's', ts: 0, event: goesOn }, origin: 'desktop' });
  expect(shown[1]?.isClosed).toBe(true);
});

describe('the notification of a task', () => {
  it('is shown once', async () => {
    const { show, shown } = await setUp();
    // The second request fails because the first is still on the screen; after closing, the
    // remembered id takes over that part.
    expect([await show(), await show()]).toEqual([true, false]);
    shown[0]?.close();
    expect(await show()).toBe(false);
  });

  it('is shown again when the system had failed to', async () => {
    const { show, shown } = await setUp();
    await show();
    // A failure releases the id without remembering it, unlike a click or a closing.
    shown[0]?.failed.emit('no room');
    expect(await show()).toBe(true);
  });

  it('goes when it is read, or never comes', async () => {
    const { invoke, show, shown } = await setUp();
    await show();
    await invoke('notificationMarkRead', { id: 'n' });
    // This one was never on the screen. Dismissing it still records the id, which blocks the later
    // request.
    await invoke('notificationMarkRead', { id: 'later' });
    expect(shown[0]?.isClosed).toBe(true);
    expect([await show(), await show({ id: 'later' })]).toEqual([false, false]);
  });

  it('goes with all others, and older ones stay away', async () => {
    const { invoke, show, shown } = await setUp();
    const at = (offset: number) => new Date(Date.now() + offset).toISOString();
    await show();
    await invoke('notificationClear');
    // Host-core answered `ok: false`, so nothing may be dismissed yet.
    expect(shown[0]?.isClosed).toBe(false);
    await invoke('notificationMarkAllRead');
    expect(shown[0]?.isClosed).toBe(true);
    // The time of the request is now the limit: a minute before it is refused, a minute after it
    // passes. Without a time only the id decides, and "timeless" is unknown.
    expect(await show({ id: 'older', createdAt: at(-60_000) })).toBe(false);
    expect(await show({ id: 'newer', createdAt: at(60_000) })).toBe(true);
    expect(await show({ id: 'timeless' })).toBe(true);
  });

  it('is forgotten after 512 others', async () => {
    const { invoke, show } = await setUp();
    // Ids 0 to 512 are 513 entries, one more than fit, so the oldest, "0", drops out and "1" is
    // the oldest left.
    for (let id = 0; id <= 512; id += 1) await invoke('notificationMarkRead', { id: `${id}` });
    expect([await show({ id: '1' }), await show({ id: '0' })]).toEqual([false, true]);
  });
});

it('needs a title, and keeps it short', async () => {
  const { show, shown, notifications } = await setUp();
  expect(await show({ title: ' ' })).toBe(false);
  // The blank in front is trimmed before the cut, so 100 letters remain of the 150.
  await show({ title: ` ${'t'.repeat(150)}`, body: 'b'.repeat(300) });
  expect([shown[0]?.title.length, shown[0]?.body.length]).toEqual([100, 240]);
  notifications.isSupported = false;
  expect(await show({ id: 'other' })).toBe(false);
});
