import { join } from 'node:path';
import process from 'node:process';
import { CodedError } from '#shared/errors';
import type { Shell, SystemShell } from '../contract/index.ts';
import type { SchemeOptions, UrlSchemes } from '../contract/schemes.ts';
import type { BrowserSession, BrowserSessions } from '../contract/sessions.ts';
import { Emitter } from '../support/emitter.ts';
import { RequestTable } from '../support/page-requests.ts';
import { unavailable } from '../support/unavailable-facility.ts';
import { ChromiumApplication } from './application.ts';
import { BrowserProcess } from './browser/browser-process.ts';
import { browserFolder } from './browser/profile.ts';
import { browserSwitches } from './browser/switches.ts';
import { Targets } from './browser/targets.ts';
import { type Answerer, Traffic } from './browser/traffic.ts';
import { HeadlessWindows } from './desktop/headless.ts';
import type { RunningBrowser, WindowSystem } from './desktop/window-system.ts';
import { XServer } from './desktop/x11/server.ts';
import { X11Windows } from './desktop/x11/x11-windows.ts';
import { ScreenDisplays, UNKNOWN_SCREEN } from './displays.ts';
import { findBrowser } from './find-browser.mjs';
import { FILE_ADDRESSES, isFileAddress, PageFiles } from './page/files.ts';

import { ChromiumTheme } from './theme.ts';
import { ChromiumWindows } from './windows.ts';

export interface ShellOptions {
  /** The folder of the application's own files. */
  applicationPath: string;
  /** Default: "resources" in the application's folder. */
  resourcesPath?: string;
  isPackaged?: boolean;
  /** Without a visible window. Default: whether there is no display. */
  headless?: boolean;
  /** The arguments that the application was started with. */
  argv?: readonly string[];
  /** How the process ends once everything is closed. */
  endProcess?(code: number): void;
}

const hasDisplay = () =>
  process.platform !== 'linux' || !!(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** The desktop, driven through the browser that is installed on this machine. */
export function createShell(options: ShellOptions): Shell {
  const headless = options.headless ?? !hasDisplay();
  const requests = new RequestTable();
  const system = unavailable<SystemShell>('the system shell');
  const schemes = new Map<string, SchemeOptions>();
  const answerers = new Map<string, Answerer>();
  const theme = new ChromiumTheme();
  const displays = new ScreenDisplays(() => ({ x: 0, y: 0 }));
  const files = new PageFiles(options.applicationPath, () => contentPolicy([...schemes.keys()]));

  let windowSystem: WindowSystem = new HeadlessWindows();
  let server: XServer | undefined;
  let running: Promise<RunningBrowser> | undefined;
  const browser = () => {
    running ??= startBrowser().catch((error) => {
      running = undefined;
      throw error;
    });
    return running;
  };

  async function startBrowser(): Promise<RunningBrowser> {
    const path = findBrowser();
    if (!path) {
      throw new CodedError(
        'BROWSER_MISSING',
        'No browser found. Install Chromium, Chrome or Edge, or name one in TESSARY_BROWSER.',
      );
    }
    if (!headless && !server) {
      server = await XServer.connect();
      if (server) {
        windowSystem = new X11Windows(
          server,
          () => application.name,
          () => displays.primary.scaleFactor,
        );
      }
    }
    const started = await BrowserProcess.start(
      path,
      browserFolder(application.folder('userData')),
      [
        ...browserSwitches({ headless, locale: application.locale, screen: UNKNOWN_SCREEN }),
        ...(server ? ['--ozone-platform=x11'] : []),
        ...application.switches,
      ],
    );
    started.ended.then(() => {
      running = undefined;
    });
    const result: RunningBrowser = {
      process: started,
      targets: new Targets(started.connection, (target) => windows.refuse(target, result)),
    };
    new Traffic(started.connection.browser, {
      ownAddresses: [FILE_ADDRESSES, ...[...schemes.keys()].map((scheme) => `${scheme}:*`)],
      answererOf: (url) =>
        isFileAddress(url.href) ? (request) => files.answer(request) : answerers.get(url.protocol),
      sourceOf: (frameId) => windows.pageOfFrame(frameId),
    });
    await displays.refresh(started.connection.browser);
    return result;
  }

  const urlSchemes: UrlSchemes = {
    register(list) {
      for (const scheme of list) schemes.set(scheme.scheme, scheme);
    },
    handle(scheme, handler) {
      answerers.set(`${scheme}:`, handler);
    },
  };

  const session = { partition: '' } as BrowserSession;
  const sessions: BrowserSessions = { default: session, of: () => session };

  const windows = new ChromiumWindows({
    browser,
    system: () => windowSystem,
    displays,
    defaultSession: session,
    pages: {
      requests,
      theme,
      fileAddress: (path, query) => files.address(path, query),
      openExternal: (address) => system.openExternal(address),
    },
  });

  const dispose = async () => {
    for (const window of windows.all) window.destroy();
    const last = await running?.catch(() => undefined);
    await last?.process.close();
    server?.close();
  };

  const application = new ChromiumApplication({
    applicationPath: options.applicationPath,
    resourcesPath: options.resourcesPath ?? join(options.applicationPath, 'resources'),
    isPackaged: options.isPackaged ?? false,
    argv: options.argv ?? process.argv,
    start: async () => {
      await Promise.all([browser(), theme.askSystem()]);
    },
    windows: () => windows.all,
    dispose,
    endProcess: options.endProcess ?? ((code) => process.exit(code)),
    lock: { requestSingleInstanceLock: () => true, onSecondStart: new Emitter<never>().event },
  });
  windows.onAllClosed(() => application.allWindowsClosed());

  return {
    application,
    windows,
    requests,
    sessions,
    schemes: urlSchemes,
    displays,
    theme,
    menus: unavailable('a menu'),
    trays: unavailable('a tray icon'),
    images: unavailable('an image'),
    dialogs: unavailable('a dialog'),
    notifications: unavailable('a notification'),
    clipboard: unavailable('the clipboard'),
    system,
    shortcuts: unavailable('a global shortcut'),
    power: unavailable('a power blocker'),
    keyStore: unavailable('the key store'),
    microphone: unavailable('the microphone'),
    crashReporter: unavailable('the crash reporter'),
    processes: unavailable('a utility process'),
    dispose,
  };
}

/** What the application's own pages may load. Their data comes over the bridge. */
function contentPolicy(schemes: readonly string[]): string {
  const own = schemes.map((scheme) => `${scheme}:`).join(' ');
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: https: ${own}`,
    `media-src 'self' data: blob: https: ${own}`,
    `font-src 'self' data: ${own}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
}
