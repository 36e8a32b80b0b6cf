/*
 * Exercises tray icons, notifications and power blockers over a real D-Bus daemon started for the
 * tests. Each test plays the desktop's side itself: it registers a fake service under the
 * well-known name, lets the code under test find it, then checks the calls that arrive and sends
 * back clicks or signals. The tests share one daemon and one client connection, opened before the
 * first test and closed after the last. Messages cross the bus asynchronously, so most
 * expectations are polled.
 */
import { Variant } from '@jellybrick/dbus-next';
import { PNG } from 'pngjs';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startTestBus, type TestBus } from '#test/desktop-bus';
import { fakePrograms } from '#test/fake-programs';
import { connectDesktopBus, type DesktopBus } from '../../src/platform/chromium/system/bus.ts';
import { createImages } from '../../src/platform/chromium/system/images.ts';
import { createNotifications } from '../../src/platform/chromium/system/notifications.ts';
import { createPowerBlockers } from '../../src/platform/chromium/system/power.ts';
import { hasProgram } from '../../src/platform/chromium/system/programs.ts';
import { createTrays } from '../../src/platform/chromium/system/tray/index.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';
const MENU = 'com.canonical.dbusmenu';
const NOTIFICATIONS = 'org.freedesktop.Notifications';
const SCREEN_SAVER = 'org.freedesktop.ScreenSaver';

/**
 * Worked out while the module loads, because runIf needs the answer when tests are declared,
 * before beforeAll runs.
 */
const hasBus = process.platform === 'linux' && hasProgram('dbus-daemon');
const applicationName = () => 'Tessary';
let desktop: TestBus;
let bus: DesktopBus;

beforeAll(async () => {
  if (!hasBus) return;
  desktop = await startTestBus();
  bus = (await connectDesktopBus()) as DesktopBus;
});
afterAll(() => {
  // Both stay undefined where there is no daemon to start, hence the optional calls.
  bus?.close();
  desktop?.stop();
});

it.runIf(hasBus)('shows a tray icon whose menu the panel draws', async () => {
  const pixel = new PNG({ width: 1, height: 1 });
  pixel.data = Buffer.from([255, 0, 0, 255]);
  const image = createImages().fromPng(PNG.sync.write(pixel));
  const trays = createTrays({ applicationName, isHeadless: false, userLeaves() {} });
  await trays.prepare(bus);
  // Nobody owns the watcher name yet, so creating an icon must throw.
  expect(() => trays.create(image)).toThrow('the tray is unavailable');

  const registered = vi.fn((_path: unknown, _sender: unknown): [string] => ['']);
  await desktop.play(WATCHER, {
    // Answers every property read with true, whichever property is asked for.
    Get: () => ['v', new Variant('b', true)],
    RegisterStatusNotifierItem: registered,
  });
  // Retries until create stops throwing, since news of the watcher arrives asynchronously. The
  // probe icon is destroyed at once, and its registration is cleared below so that calls[0]
  // belongs to the real icon.
  await vi.waitFor(() => trays.create(image).destroy());

  registered.mockClear();
  const chosen = vi.fn();
  const icon = trays.create(image);
  icon.onClick(() => chosen('click'));
  icon.onRightClick(() => chosen('menu'));
  icon.setMenu([
    { label: 'Fix &a_b && c', click: () => chosen('item') },
    { type: 'separator' },
    { type: 'checkbox', label: 'Pin', checked: true, click: (checked) => chosen(checked) },
  ]);
  await vi.waitFor(() => expect(registered).toHaveBeenCalled());
  const [path, sender] = registered.mock.calls[0] as [string, string];

  const [properties] = (await desktop.call(
    sender,
    path,
    'org.freedesktop.DBus.Properties',
    'GetAll',
    ITEM,
  )) as [Record<string, Variant>];
  // Opaque red: alpha first.
  expect(properties.IconPixmap?.value).toEqual([[1, 1, Buffer.from([255, 255, 0, 0])]]);

  const menu = properties.Menu?.value as string;
  // Parent 0 is the root, depth -1 asks for all levels, and the empty list asks for every
  // property. The reply is a revision, then the root as id, properties and children.
  const layout = await desktop.call(sender, menu, MENU, 'GetLayout', 0, -1, []);
  const items = (layout[1] as [number, unknown, Variant[]])[2].map(
    ({ value }) => value as [number, Record<string, Variant>],
  );
  // A single & marks the access key and becomes _, a literal _ is doubled, and && becomes one &.
  // The separator carries no label.
  expect(items.map(([, { label }]) => label?.value)).toEqual(['Fix _a__b & c', undefined, 'Pin']);
  await desktop.call(sender, path, ITEM, 'Activate', 0, 0);
  // Opening the root menu is what fires the right-click handler, giving 'menu' between 'click' and
  // 'item'.
  await desktop.call(sender, menu, MENU, 'AboutToShow', 0);
  // The separator gets a click too and must add nothing. Pin starts checked, so its handler
  // receives false.
  for (const [id] of items) {
    await desktop.call(sender, menu, MENU, 'Event', id, 'clicked', new Variant('i', 0), 0);
  }
  expect(chosen.mock.calls.flat()).toEqual(['click', 'menu', 'item', false]);

  const gone = vi.fn();
  desktop.connection.on('message', ({ member, body }) => {
    // The body holds the name, its old owner and its new owner; an empty new owner means the
    // icon's connection has left the bus.
    if (member === 'NameOwnerChanged' && body[0] === sender && body[2] === '') gone();
  });
  // The daemon delivers broadcast signals only to connections with a matching rule, so this must
  // precede destroy.
  await desktop.call(
    'org.freedesktop.DBus',
    '/',
    'org.freedesktop.DBus',
    'AddMatch',
    "type='signal',member='NameOwnerChanged'",
  );
  icon.destroy();
  await vi.waitFor(() => expect(gone).toHaveBeenCalled());
});

it.runIf(hasBus)('shows notifications and hears what becomes of each', async () => {
  const notifications = createNotifications({
    applicationName,
    getBus: () => bus,
    getNotifier: () => undefined,
    isHeadless: false,
  });
  expect(notifications.isSupported).toBe(false);
  // The fake service numbers notifications from 1, so 'first' gets 1 and 'second' gets 2.
  let last = 0;
  const notify = vi.fn((..._content: unknown[]): [string, number] => ['u', ++last]);
  const closed = vi.fn((_id: unknown): [string] => ['']);
  await desktop.play(NOTIFICATIONS, {
    // With body-markup announced, the body must arrive escaped, or its literal <b> would be read
    // as formatting.
    GetCapabilities: () => ['as', ['actions', 'body-markup']],
    Notify: notify,
    CloseNotification: closed,
  });
  await vi.waitFor(() => expect(notifications.isSupported).toBe(true));

  const outcomes: string[] = [];
  const show = (title: string) => {
    const shown = notifications.show({ title, body: '<b>1 & 2</b>' });
    shown.onShow(() => outcomes.push(`${title} shown`));
    shown.onClick(() => outcomes.push(`${title} clicked`));
    shown.onClose(() => outcomes.push(`${title} closed`));
    return shown;
  };
  show('first');
  // Waiting here before showing the second keeps the ids in that order.
  await vi.waitFor(() => expect(outcomes).toEqual(['first shown']));
  const second = show('second');
  await vi.waitFor(() => expect(outcomes).toContain('second shown'));
  expect(notify.mock.calls[0]?.slice(0, 5)).toEqual([
    'Tessary',
    0,
    '',
    'first',
    '&lt;b&gt;1 &amp; 2&lt;/b&gt;',
  ]);
  const path = `/${NOTIFICATIONS.replaceAll('.', '/')}`;
  // Both signals carry id 1, so only the first notification may react, with the click reported
  // before the close.
  desktop.signal(path, NOTIFICATIONS, 'ActionInvoked', 'us', 1, 'default');
  desktop.signal(path, NOTIFICATIONS, 'NotificationClosed', 'uu', 1, 2);
  await vi.waitFor(() => expect(outcomes.slice(2)).toEqual(['first clicked', 'first closed']));
  second.close();
  await vi.waitFor(() => expect(closed.mock.calls[0]?.[0]).toBe(2));
});

it.runIf(hasBus)(
  'asks the next when the system refuses, and tells when nobody is left',
  async () => {
    // Owns the name but implements no methods, so a request to it fails.
    await desktop.play('org.freedesktop.PowerManagement', {});
    await vi.waitFor(() => expect(bus.offers('org.freedesktop.PowerManagement')).toBe(true));
    const programs = fakePrograms();
    // The command-line route fails as well, by exiting with code 1. Only once both have refused
    // may lost be called, and the program must have run just once.
    programs.add('systemd-inhibit', { code: 1, readsInput: false });
    const lost = vi.fn();
    const power = createPowerBlockers({ applicationName, getBus: () => bus });
    const stop = power.start('prevent-app-suspension', lost);
    await vi.waitFor(() => expect(lost).toHaveBeenCalledOnce());
    expect(programs.runs()).toHaveLength(1);
    stop();
    programs.restore();
  },
);

it.runIf(hasBus)('keeps the display awake until it is let go', async () => {
  // Inhibit hands out cookie 41, which UnInhibit must get back to end the hold.
  const inhibit = vi.fn((..._who: unknown[]): [string, number] => ['u', 41]);
  const release = vi.fn((_cookie: unknown): [string] => ['']);
  await desktop.play(SCREEN_SAVER, { Inhibit: inhibit, UnInhibit: release });
  await vi.waitFor(() => expect(bus.offers(SCREEN_SAVER)).toBe(true));
  const power = createPowerBlockers({ applicationName, getBus: () => bus });
  const stop = power.start('prevent-display-sleep', () => {});
  // Stopping comes straight after starting, before the cookie can have come back over the bus, so
  // the release has to wait for it. The second stop must not release again: the expected list is
  // exactly one 41.
  stop();
  stop();
  await vi.waitFor(() => expect(release.mock.calls.map(([cookie]) => cookie)).toEqual([41]));
  expect(inhibit).toHaveBeenCalledTimes(1);
});
