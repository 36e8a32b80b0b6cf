import { PNG } from 'pngjs';
import { afterEach, expect, it, vi } from 'vitest';
import { openApplication } from '#test/application';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { formatTaskbarUnreadOverlayLabel } from './label.ts';
import { buildTaskbarUnreadOverlayPng } from './picture.ts';

let application: ReturnType<typeof openApplication> | undefined;
afterEach(() => application?.close());

it.each([
  [0, undefined],
  [Number.NaN, undefined],
  [1, '1'],
  [9.9, '9'],
  [99, '99'],
  [100, '99+'],
])('a count of %s reads %s', (count, label) => {
  expect(formatTaskbarUnreadOverlayLabel(count)).toBe(label);
});

it('draws the badge: a black disc with white digits, in three chunks', () => {
  const file = buildTaskbarUnreadOverlayPng(7) ?? Buffer.alloc(0);
  const chunks: string[] = [];
  for (let at = 8; at < file.length; at += file.readUInt32BE(at) + 12) {
    chunks.push(file.toString('latin1', at + 4, at + 8));
  }
  expect(chunks).toEqual(['IHDR', 'IDAT', 'IEND']);
  expect([...file.subarray(16, 29)]).toEqual([0, 0, 0, 64, 0, 0, 0, 64, 8, 6, 0, 0, 0]);

  const { data } = PNG.sync.read(file);
  const pixel = (x: number, y: number) => [
    ...data.subarray((y * 64 + x) * 4, (y * 64 + x) * 4 + 4),
  ];
  expect(pixel(0, 0)).toEqual([0, 0, 0, 0]);
  expect(pixel(32, 4)).toEqual([0, 0, 0, 255]);
  expect(pixel(32, 12)).toEqual([255, 255, 255, 255]);
  expect(pixel(18, 40)).toEqual([0, 0, 0, 255]);
});

function start(platform: NodeJS.Platform) {
  const inbox = { unreadCount: 5 };
  const host = createFakeHost({
    'notification.list': () => ({ ...inbox, notifications: [] }),
    'session.list': () => ({ sessions: [] }),
  });
  application = openApplication({ platform, backends: fakeBackends(() => host) });
  return { ...application, inbox };
}

it('shows the count on the icon, and follows the inbox', async () => {
  const { shell, events, inbox, state } = start('linux');
  events.backends.emit({ ok: true });
  await vi.waitFor(() => expect(shell.application.badgeCount).toBe(5));
  inbox.unreadCount = 0;
  events.notifications.emit({});
  await vi.waitFor(() => expect(shell.application.badgeCount).toBe(0));
  inbox.unreadCount = 3;
  state.quitting = true;
  events.notifications.emit({});
  await new Promise(setImmediate);
  expect(shell.application.badgeCount).toBe(0);
});

it('puts it on the taskbar button of Windows, whether or not the page can draw it', async () => {
  const { events, inbox, logged, window: open } = start('win32');
  const window = await open();
  events.notifications.emit({});
  // The page has no canvas here.
  await vi.waitFor(() => expect(window.overlay).toBe('5'));
  expect(logged.at(-1)?.message).toMatch(/using bitmap fallback/);

  const drawn = `data:image/png;base64,${buildTaskbarUnreadOverlayPng(1)?.toString('base64')}`;
  vi.spyOn(window.page, 'evaluate').mockResolvedValue(drawn);
  logged.length = 0;
  inbox.unreadCount = 250;
  events.notifications.emit({});
  await vi.waitFor(() => expect(window.overlay).toBe('99+'));
  inbox.unreadCount = 0;
  events.notifications.emit({});
  await vi.waitFor(() => expect(window.overlay).toBeUndefined());
  expect(logged).toEqual([]);
});
