/*
 * Checks the application and notification handlers by calling them directly, with mocks in place
 * of windows and the system. One set of application handlers serves the whole file, so its mocks
 * and its count of opened pages carry over from test to test. The notification handlers are made
 * inside their own test, over a memory shell whose failure the test sets off by hand.
 */
import { expect, it, vi } from 'vitest';
import { createMemoryShell } from '#platform/memory';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import { createApplicationHandlers } from './application.ts';
import type { Handler } from './handler.ts';
import { createNotificationHandlers } from './notifications.ts';

const panels = { open: vi.fn(async () => {}), close: async () => {} };
const openExternal = vi.fn(async () => {});
const handlers = createApplicationHandlers({
  // The panel's title follows this locale, not the `en` of the appearance: hence the expected 港.
  getLocale: () => 'zh-CN',
  getAppearance: () => ({
    theme: 'dark',
    base: 'dark',
    palette: 'ember',
    locale: 'en',
    pluginTheme: null,
  }),
  getWorkspace: () => null,
  openExternal,
  panels,
});

/**
 * Gives the answer, or the `errorCode` of the failure. The handler runs inside the promise's
 * executor, so that a plain throw ends up in `catch` just as a rejection does.
 */
const outcome = (handler: Handler, ...args: Parameters<Handler>) =>
  new Promise((resolve) => resolve(handler(...args))).catch(({ errorCode }) => errorCode);

// `.` resolves to the plugin's folder itself, which is no page, so it is refused like a path that
// leads outside.
it.each([
  [undefined, 'NOT_FOUND'],
  ['missing.html', 'NOT_FOUND'],
  ['../secret.html', 'INVALID_PARAMS'],
  ['.', 'INVALID_PARAMS'],
  ['panel.html', undefined],
])('opens the panel %s with the answer %s', async (panel, expected) => {
  const title = { en: 'Harbour', 'zh-CN': '港' };
  const files = { 'panel.html': '' };
  const { call, run } = fakeLoadedPlugin({ ui: { ...(panel && { panel }), title }, files });
  expect(await outcome(handlers['ui.openPanel'], call, {})).toBe(expected);
  if (!expected) {
    expect(panels.open).toHaveBeenLastCalledWith(run, expect.objectContaining({ title: '港' }));
  }
});

it('opens pages of the web outside, a few at once and no files', async () => {
  const { call } = fakeLoadedPlugin();
  const open = (url: string) => outcome(handlers['shell.openExternal'], call, url);
  // Refused before the rate is asked, so it uses up none of the five pages.
  expect(await open('file:///etc/passwd')).toBe('INVALID_ARGUMENT');
  for (let count = 0; count < 5; count++) await open('https://example.com');
  expect(await open('https://example.com')).toBe('LIMIT_EXCEEDED');
  expect(openExternal).toHaveBeenCalledTimes(5);
});

it('learns from the first notification whether the system shows them', async () => {
  const { notifications } = createMemoryShell();
  const toasts: string[] = [];
  const tell = createNotificationHandlers({
    notifications,
    state: { mainWindow: null },
    toast: (message) => toasts.push(message),
  });
  const { call } = fakeLoadedPlugin();
  const permission = () => tell['ui.getNotificationPermission'](call);
  expect(permission()).toBe('unknown');
  // Not awaited yet: the failure that decides the answer is emitted below.
  const shown = tell['ui.showNativeNotification'](call, { title: '  ', body: 'b'.repeat(300) });
  const [notification] = notifications.all;
  expect(notification).toMatchObject({ title: 'Plugin', body: 'b'.repeat(240) });
  notification?.failed.emit('no daemon');
  expect(await shown).toEqual({ shown: false, permission: 'denied' });
  expect(permission()).toBe('denied');

  for (let count = 0; count < 30; count++) {
    await outcome(tell['ui.notify'], call, { title: 'Tide', body: 'high' });
  }
  expect(toasts).toHaveLength(19);
  expect(toasts[0]).toBe('Tide: high');
});
