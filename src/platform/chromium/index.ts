import { join } from 'node:path';
import process from 'node:process';
import type { Shell } from '../contract/index.ts';
import { SystemApplication } from '../support/application.ts';
import type { NotificationOutcomes } from '../support/notification-outcomes.ts';
import { RequestTable } from '../support/page-requests.ts';
import { localeEnvironment } from './browser/locale.ts';
import { SharedBrowser } from './browser/shared-browser.ts';
import { browserSwitches } from './browser/switches.ts';
import { HeadlessWindows, VisibleWindows } from './desktop/protocol-windows.ts';
import type { WindowSystem } from './desktop/window-system.ts';
import { XServer } from './desktop/x11/server.ts';
import { X11Windows } from './desktop/x11/x11-windows.ts';
import { ScreenDisplays, UNKNOWN_SCREEN } from './displays.ts';
import { withMenuKeys } from './menu-keys.ts';
import { FILE_ADDRESSES, isFileAddress, PageFiles } from './page/files.ts';
import { ChromiumPages } from './pages.ts';
import { SchemeTable } from './schemes.ts';
import { SessionTable } from './sessions.ts';
import { createSystem } from './system/index.ts';
import { ChromiumTheme } from './theme.ts';
import { ChromiumWindows } from './windows.ts';

export { systemLocale } from '../support/application.ts';
export { hasBrowser, tellWithoutBrowser } from './without-browser.ts';

export interface ShellOptions {
  /** The folder of the application's own files. */
  applicationPath: string;
  /** Default: "resources" in the application's folder. */
  resourcesPath?: string;
  isPackaged?: boolean;
  /** The icon of the application's windows: a square PNG. */
  iconPath?: string;
  /** Without a visible window. Default: whether there is no display. */
  headless?: boolean;
  /** The arguments that the application was started with. */
  argv?: readonly string[];
  /** How the process ends once everything is closed. */
  endProcess?(code: number): void;
}

/** Addresses that the browser shows when it is called without one. */
const NEW_TAB = /^[a-z]+:\/\/(newtab|new-tab-page)\b/;

/** How long programs may take to quit at a logout. */
const LOGOUT_MS = 60_000;

const hasDisplay = () =>
  process.platform !== 'linux' || !!(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** The desktop, driven through the browser that is installed on this machine. */
export function createShell(options: ShellOptions): Shell {
  const { applicationPath, headless = !hasDisplay() } = options;
  const requests = new RequestTable();
  const schemes = new SchemeTable();
  const theme = new ChromiumTheme();
  const displays = new ScreenDisplays({
    cursor: () => system.cursor() ?? { x: 0, y: 0 },
    whenKnown: async () => void (await browser.get()),
  });
  const files = new PageFiles(applicationPath, options.iconPath, () => schemes.names);
  const sessions = new SessionTable(() => {
    browser.current?.traffic.setComplete(sessions.hasFilter);
  });

  let leftNotices: NotificationOutcomes[] = [];

  /**
   * A notification that has outlived its page opens the address of the application. Which one it was is
   * only known where there is no other.
   */
  function leftNoticeClicked(): void {
    const [notice, ...others] = leftNotices;
    leftNotices = [];
    if (notice && others.length === 0) notice.clicked.emit();
    else application.activated();
  }

  let windowSystem: WindowSystem = headless ? new HeadlessWindows() : new VisibleWindows();
  let server: XServer | undefined;

  async function connectDesktop(): Promise<void> {
    if (headless || server) return;
    server = await XServer.connect();
    if (!server) return;
    server.onGone(() => application.sessionEnded());
    displays.assume(server.size);
    const scale = () => displays.primary.scaleFactor;
    windowSystem = new X11Windows({
      server,
      applicationName: () => application.name,
      scale,
      focusOnPress: system.focusOnPress,
    });
  }

  /** Left alone, the browser goes by the kind of the login, and a desktop may be started from any. */
  function displaySwitches(): string[] {
    if (server) return ['--ozone-platform=x11'];
    return !headless && process.env.WAYLAND_DISPLAY ? ['--ozone-platform=wayland'] : [];
  }

  /** macOS: when the user last began to log out. */
  let leftAt = Number.NEGATIVE_INFINITY;

  const browser = new SharedBrowser({
    userDataFolder: () => application.folder('userData'),
    isOnlyInstance: () => system.lock.isHeld,
    firstProfile: sessions.default,
    async start() {
      await connectDesktop();
      const crashes = system.crashReporter.browserOptions(application.folder('crashDumps'));
      const locale = await localeEnvironment();
      const { switches } = application;
      return {
        switches: [
          ...browserSwitches({
            headless,
            locale: application.locale,
            screen: UNKNOWN_SCREEN,
          }),
          ...displaySwitches(),
          ...crashes.args,
          ...switches,
        ],
        env: { ...locale, ...crashes.env },
      };
    },
    traffic: () => ({
      ownAddresses: [FILE_ADDRESSES, ...schemes.names.map((name) => `${name}:*`)],
      answererOf(url, source) {
        if (isFileAddress(url.href)) return (request) => files.answer(request, source?.site);
        return source?.allowsScheme(url.protocol.slice(0, -1))
          ? schemes.answererOf(url)
          : undefined;
      },
      proxyCredentials: () => sessions.default.proxyCredentials,
      sourceOf: (frameId) => pages.sourceOf(frameId),
    }),
    onUnexpected(page, running) {
      const { id, address, opener } = page;
      const { targets, process: browser } = running;
      if (opener !== undefined) {
        pages.refuseWindow(page, opener, targets);
        return;
      }
      targets.close(id);
      // macOS hands links, and clicks on the dock, to any running copy of a program.
      if (isFileAddress(address)) leftNoticeClicked();
      else if (NEW_TAB.test(address)) application.activated();
      else if (/^https?:/.test(address)) browser.openForUser(address);
    },
    onQuit() {
      if (process.platform !== 'darwin') return;
      // At a logout nobody is there to be asked. It may also have been called off.
      if (performance.now() - leftAt < LOGOUT_MS) application.sessionEnded();
      // The menu bar is the browser's there: its "Quit" is meant for the application.
      else application.quit();
    },
    async onStarted(running) {
      running.traffic.setComplete(sessions.hasFilter);
      pages.listen(running);
      await displays.refresh(running.process.connection.browser);
    },
  });

  const pages = new ChromiumPages({
    browser: () => browser.get(),
    defaultSession: sessions.default,
    isHeadless: headless,
    shared: {
      requests,
      theme,
      fileAddress: (path, query, site) =>
        site ? files.siteAddress(site, path, query) : files.address(path, query),
      isOwnFile: (address) => files.isOwn(address),
      openExternal: (address) => system.system.openExternal(address),
      leaveNotices: (notices) => leftNotices.push(...notices),
      screenChanged: () => {
        if (browser.current) displays.refresh(browser.current.process.connection.browser);
      },
    },
  });
  const windows = new ChromiumWindows(pages, () => windowSystem, displays);

  const system = createSystem({
    applicationPath: options.applicationPath,
    windows: { create: (panel) => windows.createPanel(panel) },
    requests,
    applicationName: () => application.name,
    userLeaves() {
      leftAt = performance.now();
    },
    isHeadless: headless,
    scaleFactor: () => displays.primary.scaleFactor,
    getNotifier() {
      const page = pages.own;
      return page && ((content) => page.notifier.show(content));
    },
  });

  const dispose = async () => {
    for (const window of windows.all) window.destroy();
    await browser.close();
    // The lock goes last: whoever starts next may use the browser's folder.
    await system.dispose();
    server?.close();
  };

  const application = new SystemApplication({
    applicationPath,
    resourcesPath: options.resourcesPath ?? join(applicationPath, 'resources'),
    isPackaged: options.isPackaged ?? false,
    argv: options.argv ?? process.argv,
    start: async () => {
      // The browser is the slowest of all. Whoever needs it waits for it, and hears of its failure.
      browser.get().catch(() => {});
      await Promise.all([theme.askSystem(), system.prepare()]);
    },
    windows: () => windows.all,
    setDockTile: (tile) =>
      browser.current?.process.connection.browser.post('Browser.setDockTile', tile),
    dispose,
    endProcess: options.endProcess ?? ((code) => process.exit(code)),
    lock: system.lock,
  });
  windows.onAllClosed(() => application.allWindowsClosed());

  return {
    application,
    windows,
    requests,
    sessions,
    schemes,
    displays,
    theme,
    menus: withMenuKeys(system.menus, windows, () => application.quit()),
    trays: system.trays,
    images: system.images,
    dialogs: system.dialogs,
    notifications: system.notifications,
    clipboard: system.clipboard,
    system: system.system,
    shortcuts: system.shortcuts,
    power: system.power,
    keyStore: system.keyStore,
    microphone: system.microphone,
    crashReporter: system.crashReporter,
    processes: system.processes,
    dispose,
  };
}
