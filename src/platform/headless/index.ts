/*
 * Builds a `Shell` for a machine without a desktop. Facilities with a plain answer to give, such
 * as displays, theme and shortcuts, return fixed values or do nothing; the rest are made by
 * `unavailable`, some with a few members that can still be read. Each call creates one lock and
 * one session, which the members of the returned shell share.
 */
import process from 'node:process';
import type { Displays } from '../contract/geometry.ts';
import type { Shell } from '../contract/index.ts';
import { SystemApplication } from '../support/application.ts';
import { Emitter } from '../support/emitter.ts';
import { createInstanceLock } from '../support/instance-lock.ts';
import { RequestTable } from '../support/page-requests.ts';
import { createPlainSession } from '../support/plain-session.ts';
import { unavailable } from '../support/unavailable-facility.ts';

export interface HeadlessOptions {
  applicationPath: string;
  resourcesPath: string;
  isPackaged: boolean;
  /** The arguments, for the program that holds the folder already. */
  argv: readonly string[];
}

/** The event of things that never happen on a machine without a desktop. */
const never = new Emitter<never>().event;

/**
 * One object serves as bounds, work area and pointer position, so a caller that changed it in
 * place would change all of them.
 */
const NOWHERE = { x: 0, y: 0, width: 0, height: 0 };
const NO_DISPLAY = { id: '', bounds: NOWHERE, workArea: NOWHERE, scaleFactor: 1 };

const displays: Displays = {
  whenKnown: async () => {},
  primary: NO_DISPLAY,
  all: [],
  // The contract promises a display here, so callers get the empty one although `all` lists none.
  matching: () => NO_DISPLAY,
  nearest: () => NO_DISPLAY,
  cursor: () => NOWHERE,
  onChange: never,
};

/**
 * A machine without a desktop: its user's own folders, a lock and the network. What only a desktop
 * has throws `Unavailable`.
 */
export function createHeadlessShell(options: HeadlessOptions): Shell {
  const lock = createInstanceLock();
  // Stands for the default session and for every partition alike.
  const session = createPlainSession();
  // The application and the shell get the same function, so either of them releases the lock.
  const dispose = async () => lock.dispose();
  return {
    application: new SystemApplication({
      ...options,
      start: async () => {},
      windows: () => [],
      setDockTile() {},
      dispose,
      // Exits at once: asynchronous work still pending, such as an unfinished `dispose`, is not
      // waited for.
      endProcess: (code) => process.exit(code),
      lock,
    }),
    requests: new RequestTable(),
    sessions: { default: session, of: () => session },
    schemes: { register() {}, handle() {} },
    displays,
    theme: { isDark: false, source: 'system', onChange: never },
    windows: unavailable<Shell['windows']>('a window', {
      canHide: false,
      canEmbed: false,
      all: [],
      ofPage: () => undefined,
      onPageCreated: never,
      onSaved: never,
    }),
    menus: unavailable('a menu'),
    trays: unavailable<Shell['trays']>('the tray', { areShown: false, onShownChange: never }),
    images: unavailable('a picture'),
    dialogs: unavailable('a dialog'),
    notifications: unavailable<Shell['notifications']>('a notification', { isSupported: false }),
    clipboard: unavailable('the clipboard'),
    system: unavailable("the desktop's own programs"),
    shortcuts: { register: () => false, unregister() {}, unregisterAll() {} },
    power: unavailable('a power blocker'),
    keyStore: unavailable('the key store'),
    microphone: unavailable('the microphone'),
    crashReporter: unavailable('the crash reporter'),
    processes: unavailable('a utility process'),
    dispose,
  };
}
