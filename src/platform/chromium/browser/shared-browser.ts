import { CodedError } from '#shared/errors';
import type { RunningBrowser } from '../desktop/window-system.ts';
import { findBrowser } from '../find-browser.mjs';
import { BrowserProcess, type Profile } from './browser-process.ts';
import { browserFolder, freeFolder } from './profile.ts';
import { Targets, type UnexpectedPage } from './targets.ts';
import { Traffic, type TrafficOptions } from './traffic.ts';

export interface SharedBrowserOptions {
  userDataFolder(): string;
  /** Whether no other instance of the application may use that folder. */
  isOnlyInstance(): boolean;
  firstProfile: Profile;
  /** The browser's switches and environment. Settles when the desktop is known. */
  start(): Promise<{ switches: string[]; env: NodeJS.ProcessEnv }>;
  traffic(): TrafficOptions;
  /** A page opened a window that nobody has asked for. */
  onUnexpected(page: UnexpectedPage, browser: RunningBrowser): void;
  /** The browser was told to quit, and not by the application. */
  onQuit(): void;
  /** The browser answers, and no page is open yet. */
  onStarted(browser: RunningBrowser): Promise<void>;
}

/** The one browser behind all windows. One that died is started again for the next window. */
export class SharedBrowser {
  readonly #options: SharedBrowserOptions;
  /** Nothing while no browser answers. */
  current: RunningBrowser | undefined;
  #last: BrowserProcess | undefined;
  #running: Promise<RunningBrowser> | undefined;

  constructor(options: SharedBrowserOptions) {
    this.#options = options;
  }

  get(): Promise<RunningBrowser> {
    this.#running ??= this.#start().catch((error) => {
      this.#running = undefined;
      throw error;
    });
    return this.#running;
  }

  async close(): Promise<void> {
    const running = await this.#running?.catch(() => undefined);
    await running?.process.close();
  }

  async #start(): Promise<RunningBrowser> {
    const path = findBrowser();
    if (!path) {
      throw new CodedError(
        'BROWSER_MISSING',
        'No browser found. Install Chromium, Chrome or Edge, or name one in TESSARY_BROWSER.',
      );
    }
    // A browser that is just ending still keeps the folder.
    await this.#last?.ended;
    const { switches, env } = await this.#options.start();
    const { userDataFolder, isOnlyInstance, firstProfile } = this.#options;
    const folder = browserFolder(userDataFolder(), path);
    await freeFolder(folder, isOnlyInstance());
    const process = await BrowserProcess.start({ path, folder, firstProfile, switches, env });
    this.#last = process;
    process.ended.then(() => process.hasQuit && this.#options.onQuit());
    const { connection } = process;
    connection.browser.onEnded(() => {
      this.#running = undefined;
      this.current = undefined;
    });
    const running: RunningBrowser = {
      process,
      targets: new Targets(connection, (page) => this.#options.onUnexpected(page, running)),
      traffic: new Traffic(connection.browser, this.#options.traffic()),
    };
    await this.#options.onStarted(running);
    this.current = running;
    return running;
  }
}
