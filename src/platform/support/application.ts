/*
 * Implements the `Application` contract on Node, leaving windows, dock and the end of the process
 * to the callbacks in `ApplicationOptions`. Folders and locale are worked out from the environment
 * and the platform. A name or folder override has to be set before the instance lock is requested,
 * because the lock is asked for the user-data folder. Ending goes from `quit`, which a listener
 * can refuse and an open window stops, to `exit`, which disposes the layer and then ends or
 * relaunches. Once `exit` has begun, `activated`, `sessionEnded` and `allWindowsClosed` emit
 * nothing.
 */
import { execFileSync, spawn } from 'node:child_process';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import type { Application, FolderName } from '../contract/application.ts';
import type { Refusable } from '../contract/events.ts';
import type { ShellWindow } from '../contract/windows.ts';
import { Emitter, emitRefusable } from './emitter.ts';
import type { InstanceLock } from './instance-lock.ts';

export interface ApplicationOptions {
  applicationPath: string;
  resourcesPath: string;
  isPackaged: boolean;
  argv: readonly string[];
  /** Starts what windows need. */
  start(): Promise<void>;
  windows(): readonly ShellWindow[];
  /** The icon that the application's windows have in the dock. */
  setDockTile(tile: { badgeLabel?: string; image?: string }): void;
  /** Ends all that the layer started. */
  dispose(): Promise<void>;
  endProcess(code: number): void;
  lock: InstanceLock;
}

function applicationDataFolder(): string {
  if (process.platform === 'win32') {
    return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  }
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** The user's first language, which no variable names on macOS. */
function macLanguage(): string | undefined {
  try {
    const languages = execFileSync('defaults', ['read', '-g', 'AppleLanguages'], {
      encoding: 'utf8',
      timeout: 2_000,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    // The tool prints a list such as ("de-DE", "en-GB") in order of preference, and the first
    // match gives de-DE. Output without a match gives undefined.
    return /[a-z]{2,3}(?:-\w+)*/i.exec(languages)?.[0];
  } catch {
    return undefined;
  }
}

/** "de_DE.UTF-8" of the environment as "de-DE"; what the runtime found where it says nothing. */
export function systemLocale(env: NodeJS.ProcessEnv = process.env): string {
  // LC_ALL outranks LC_MESSAGES, which outranks LANG; empty ones are passed over.
  const named = [env.LC_ALL, env.LC_MESSAGES, env.LANG].find((value) => value);
  const [tag = ''] = (process.platform === 'linux' ? (named ?? '') : '').split(/[.@]/);
  // "C.UTF-8" is cut to "C", which fails this pattern, so the runtime's locale is used instead of
  // a tag that names no language.
  if (/^[a-z]{2,3}([_-][A-Za-z0-9]+)*$/.test(tag)) return tag.replaceAll('_', '-');
  const found = process.platform === 'darwin' ? macLanguage() : undefined;
  return found ?? Intl.DateTimeFormat().resolvedOptions().locale;
}

export class SystemApplication implements Application {
  readonly #with: ApplicationOptions;
  readonly #folders = new Map<FolderName, string>();
  readonly #switches: string[] = [];
  readonly #quitRequested = new Emitter<Refusable>();
  readonly #activate = new Emitter();
  readonly #becomeActive = new Emitter();
  readonly #allWindowsClosed = new Emitter();
  readonly #sessionEnd = new Emitter();
  #ready: Promise<void> | undefined;
  #ending = false;
  #isQuitting = false;
  #relaunch: string[] | undefined;

  readonly onQuitRequested = this.#quitRequested.event;
  readonly onActivate = this.#activate.event;
  readonly onBecomeActive = this.#becomeActive.event;
  readonly onAllWindowsClosed = this.#allWindowsClosed.event;
  readonly onSessionEnd = this.#sessionEnd.event;
  readonly onSecondStart: Application['onSecondStart'];
  readonly isPackaged: boolean;
  readonly resourcesPath: string;
  readonly applicationPath: string;
  readonly executablePath = process.execPath;
  readonly scriptRuntime = { command: process.execPath, args: [], env: {} };
  /**
   * Worked out once, while the object is built; on macOS that waits for a child process, with a
   * limit of two seconds.
   */
  readonly locale = systemLocale();
  isReady = false;
  name = 'application';

  constructor(options: ApplicationOptions) {
    this.#with = options;
    this.isPackaged = options.isPackaged;
    this.resourcesPath = options.resourcesPath;
    this.applicationPath = options.applicationPath;
    this.onSecondStart = options.lock.onSecondStart;
  }

  /** The switches that `appendSwitch` has gathered. */
  get switches(): readonly string[] {
    return this.#switches;
  }

  setName(name: string): void {
    this.name = name;
  }

  folder(name: FolderName): string {
    const chosen = this.#folders.get(name);
    if (chosen) return chosen;
    switch (name) {
      case 'home':
        return homedir();
      case 'desktop':
        return join(homedir(), 'Desktop');
      case 'temporary':
        return tmpdir();
      case 'applicationData':
        return applicationDataFolder();
      case 'userData':
        return join(applicationDataFolder(), this.name);
      case 'crashDumps':
        // Goes through `folder` again, so a user-data folder set with `setFolder` moves the crash
        // dumps too, unless they have a path of their own.
        return join(this.folder('userData'), 'Crash Dumps');
    }
  }

  setFolder(name: 'userData' | 'crashDumps', path: string): void {
    this.#folders.set(name, path);
  }

  hasSwitch(name: string): boolean {
    // Matches the whole name: for `log`, both `--log` and `--log=all` count, but `--logging` does
    // not.
    return this.#with.argv.some((arg) => arg === `--${name}` || arg.startsWith(`--${name}=`));
  }

  appendSwitch(name: string, value?: string): void {
    this.#switches.push(value === undefined ? `--${name}` : `--${name}=${value}`);
  }

  /** Only the taskbar of Windows asks for one, and there the browser sets its own. */
  setUserModelId(): void {}

  requestSingleInstanceLock(): boolean {
    return this.#with.lock.request(this.folder('userData'), [...this.#with.argv]);
  }

  get isOtherTold(): Promise<boolean> {
    return this.#with.lock.told;
  }

  whenReady(): Promise<void> {
    // Callers share one promise, so `start` runs once; a failed start is kept as well, and
    // `isReady` then stays false.
    this.#ready ??= this.#with.start().then(() => {
      this.isReady = true;
    });
    return this.#ready;
  }

  quit(): void {
    // Lets the caller's current work finish before listeners are asked.
    setImmediate(() => {
      if (this.#ending || !emitRefusable(this.#quitRequested, {})) return;
      // Keeps `allWindowsClosed` silent when this loop closes the last window, since the quit goes
      // on to `exit` by itself.
      this.#isQuitting = true;
      for (const window of this.#with.windows()) window.close();
      this.#isQuitting = false;
      // A window that refused to close is still listed and calls the quit off; those already
      // closed stay closed.
      if (this.#with.windows().length === 0) this.exit();
    });
  }

  exit(code = Number(process.exitCode ?? 0)): void {
    if (this.#ending) return;
    // Set before the first wait, so a second `exit` can't dispose twice or change the code.
    this.#ending = true;
    // With `allSettled` a rejected disposal doesn't keep the process from ending. `told` is
    // awaited so that the instance holding the lock can get this one's arguments first.
    Promise.allSettled([this.#with.lock.told, this.#with.dispose()]).then(() => {
      const { TESSARY_RELAUNCH_CODE: relaunchCode } = process.env;
      if (!this.#relaunch) this.#with.endProcess(code);
      else if (relaunchCode) this.#with.endProcess(Number(relaunchCode));
      else {
        // The first entry is the command: `['/opt/app', '--x']` starts `/opt/app` with `--x`, and
        // an empty list starts the current executable. Detached and unreferenced, the child can
        // outlive this process.
        const [command = process.execPath, ...args] = this.#relaunch;
        spawn(command, args, { detached: true, stdio: 'ignore' }).unref();
        this.#with.endProcess(code);
      }
    });
  }

  /** A starter that knows how to start the application again says so in the environment. */
  relaunch(argv: string[]): void {
    this.#relaunch = argv;
  }

  setAboutPanel(): void {}

  setBadgeCount(count: number): boolean {
    if (process.platform !== 'darwin') return false;
    this.#with.setDockTile({ badgeLabel: count > 0 ? String(count) : '' });
    return true;
  }

  /** Only macOS has one. */
  readonly dock: Application['dock'] =
    process.platform === 'darwin'
      ? {
          // Field initialisers run before the constructor body, so `#with` can be read only once
          // this is called.
          setIcon: (image) => {
            this.#with.setDockTile({ image: image.toPng().toString('base64') });
          },
        }
      : undefined;

  /** The user has called the application, by its icon in the dock. */
  activated(): void {
    if (!this.#ending) this.#activate.emit();
  }

  /** Called when the desktop that showed the windows is gone. */
  sessionEnded(): void {
    if (!this.#ending) this.#sessionEnd.emit();
  }

  /** The last window has closed. */
  allWindowsClosed(): void {
    if (!this.#ending && !this.#isQuitting) this.#allWindowsClosed.emit();
  }
}
