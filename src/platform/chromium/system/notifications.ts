/*
 * Shows a notification by the way the platform offers and reports its fate through
 * `NotificationOutcomes`: shown, clicked, closed or failed. Off Linux the notifier from the ports
 * comes first; without one, macOS runs a single script and Windows keeps a resident PowerShell.
 * Linux speaks to the notification service on the desktop bus, and has to learn the notification's
 * id before clicks and closings can be matched to it. Where no way is left, the caller still gets
 * a notification, one that fails.
 */
import type { Notifications, SystemNotification } from '#platform';
import { messageOf } from '#shared/errors';
import { NotificationOutcomes } from '../../support/notification-outcomes.ts';
import type { DesktopBus } from './bus.ts';
import { osascript } from './osascript.ts';
import { residentPowershell } from './resident-script.ts';

interface Content {
  title: string;
  body: string;
}

/** Shows notifications through the browser, which the system then names as their sender. */
export type Notifier = (content: Content) => SystemNotification;

const DAEMON = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};

/**
 * The ampersand goes first. Replaced last, it would also hit those that the other two replacements
 * bring in, and a `<` would show as its entity.
 */
const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

function showOnBus(bus: DesktopBus, name: string, { title, body }: Content): SystemNotification {
  const outcomes = new NotificationOutcomes();
  // Listening starts before the service is asked, so that no signal falls between. The signals
  // tell of other notifications too, hence the comparison with `id`, which matches none of them
  // until `Notify` has answered.
  const stops = [
    bus.listen(DAEMON, 'ActionInvoked', ([of]) => {
      if (of === id) outcomes.clicked.emit();
    }),
    bus.listen(DAEMON, 'NotificationClosed', ([of]) => {
      if (of === id) finish();
    }),
  ];
  let id: unknown;
  const finish = () => {
    // `splice(0)` empties the list while handing it out, so no listener is stopped twice.
    for (const stop of stops.splice(0)) stop();
    outcomes.closed.emit();
  };
  const show = async () => {
    const [abilities] = await bus.call(DAEMON, 'GetCapabilities');
    // A service with this ability reads the body as markup, so plain text must be escaped for it.
    // Any other would show the entities as they are. The title goes out unescaped either way.
    const hasMarkup = Array.isArray(abilities) && abilities.includes('body-markup');
    const text = hasMarkup ? escaped(body) : body;
    // In the order of the signature passed below: 0 replaces no earlier notification, `default` is
    // the action that a click on the notification itself invokes, and -1 leaves the duration to
    // the service.
    const content = [name, 0, '', title, text, ['default', ''], {}, -1];
    [id] = await bus.call(DAEMON, 'Notify', 'susssasa{sv}i', content);
    outcomes.shown.emit();
  };
  // As the failure is caught here, `showing` never rejects, and `close` can wait for it without a
  // case of its own.
  const showing = show().catch((error) => {
    for (const stop of stops.splice(0)) stop();
    outcomes.failed.emit(messageOf(error));
  });
  // Waits for the id, as a notification still on its way could not be named. If showing failed
  // before there was one, nothing is left to close. `closed` is emitted by the service's signal,
  // not here.
  const close = async () => {
    await showing;
    if (id !== undefined) await bus.call(DAEMON, 'CloseNotification', 'u', [id]);
  };
  return outcomes.notification(() => {
    // One that the user closed meanwhile is unknown there.
    close().catch(() => {});
  });
}

const MAC_SCRIPT = `
function run([json]) {
  const { title, body } = JSON.parse(json);
  const application = Application.currentApplication();
  application.includeStandardAdditions = true;
  application.displayNotification(body, { withTitle: title });
}`;

/** The system shows it under its own name and keeps clicks to itself. */
function showOnMac(content: Content): SystemNotification {
  const outcomes = new NotificationOutcomes();
  osascript(MAC_SCRIPT, content).then(
    () => outcomes.shown.emit(),
    (error) => outcomes.failed.emit(messageOf(error)),
  );
  // Closing does nothing, and neither `clicked` nor `closed` is ever emitted: the script has no
  // hold on what it displayed.
  return outcomes.notification(() => {});
}

/**
 * A balloon that closes sends no message. It only leaves the message loop, and `showOnWindows`
 * takes the end of the script for the closing. A click is sent first, then leaves the loop as
 * well.
 */
const WINDOWS_SCRIPT = `
$icon = New-Object System.Windows.Forms.NotifyIcon
$icon.Icon = [System.Drawing.SystemIcons]::Information
$icon.add_BalloonTipShown({ Send @{ outcome = 'shown' } })
$icon.add_BalloonTipClicked({ Send @{ outcome = 'clicked' }; [System.Windows.Forms.Application]::ExitThread() })
$icon.add_BalloonTipClosed({ [System.Windows.Forms.Application]::ExitThread() })
function Receive($message) {
  $icon.Visible = $true
  $icon.ShowBalloonTip(10000, $message.title, $message.body, 'None')
}`;

function showOnWindows({ title, body }: Content): SystemNotification {
  const outcomes = new NotificationOutcomes();
  const resident = residentPowershell(WINDOWS_SCRIPT);
  // Any message proves that the balloon was there, a click included. An end without one counts as
  // a failure instead of a closing.
  let isShown = false;
  resident.onMessage(({ outcome }) => {
    isShown = true;
    if (outcome === 'shown') outcomes.shown.emit();
    else if (outcome === 'clicked') outcomes.clicked.emit();
  });
  resident.onEnd(() => {
    if (isShown) outcomes.closed.emit();
    else outcomes.failed.emit('the system did not show the notification');
  });
  // The system refuses a notification without a text.
  resident.send({ title, body: body || ' ' });
  return outcomes.notification(() => resident.end());
}

export function createNotifications(ports: {
  applicationName(): string;
  getBus(): DesktopBus | undefined;
  /** Nothing while no page of the application is open. */
  getNotifier(): Notifier | undefined;
  isHeadless: boolean;
}): Notifications {
  return {
    get isSupported() {
      // Elsewhere a missing notifier does not matter, since the scripts can stand in for it.
      if (process.platform !== 'linux') return !ports.isHeadless;
      return ports.getBus()?.offers(DAEMON.service) ?? false;
    },
    show(content) {
      // Scripts of the system show them as their own, and on macOS keep the clicks to themselves.
      const notifier = process.platform === 'linux' ? undefined : ports.getNotifier();
      if (notifier) return notifier(content);
      if (process.platform === 'darwin') return showOnMac(content);
      if (process.platform === 'win32') return showOnWindows(content);
      const bus = ports.getBus();
      if (bus) return showOnBus(bus, ports.applicationName(), content);
      const outcomes = new NotificationOutcomes();
      // Put off until the caller has the notification in hand. Emitted at once, the failure would
      // come before anyone could listen.
      queueMicrotask(() => outcomes.failed.emit('this desktop shows no notifications'));
      return outcomes.notification(() => {});
    },
  };
}
