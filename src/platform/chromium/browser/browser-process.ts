import { type ChildProcess, spawn } from 'node:child_process';
import { readlinkSync, rmdirSync, rmSync, unlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { CodedError } from '#shared/errors';
import type { ProxyRules } from '../../contract/sessions.ts';
import { OLDEST_BROWSER } from '../find-browser.mjs';
import { Connection } from './connection.ts';
import { prepareProfile } from './profile.ts';
import { rootSwitches } from './switches.ts';

const CLOSE_TIMEOUT_MS = 3_000;
/** The browser may still write to a profile this long after its last window has closed. */
const LAST_WORDS_MS = 3_000;

/** The cookies, storage and proxy that a window's page shares with others. */
export interface Profile {
  /** The folder among the browser's files. */
  profile: string;
  proxy: ProxyRules;
  /** Calls back when nothing of the profile is wanted any more. */
  whenUnused?(cleanUp: () => void): void;
}

export interface StartOptions {
  /** The one that the browser opens at its start. */
  firstProfile: Profile;
  path: string;
  /** For the browser's own files; no other browser uses it. */
  folder: string;
  switches: string[];
  /** Beside the environment of this process. */
  env: NodeJS.ProcessEnv;
}

/** A running browser without a window of its own. */
export class BrowserProcess {
  readonly connection: Connection;
  readonly pid: number | undefined;
  /** Settles when the process has ended, whoever ended it. */
  readonly ended: Promise<void>;
  /** Whether the user or the system has told it to quit. */
  hasQuit = false;
  #isClosing = false;
  readonly #child: ChildProcess;
  readonly #path: string;
  readonly #folder: string;
  /** The profiles that the browser has opened. */
  readonly #profiles = new Set<string>();

  private constructor(child: ChildProcess, path: string, folder: string) {
    const [, , , input, output] = child.stdio;
    this.#child = child;
    this.#path = path;
    this.#folder = folder;
    this.pid = child.pid;
    this.connection = new Connection(input as Writable, output as Readable);
    this.ended = new Promise((resolve) => {
      child.once('exit', (code) => {
        this.hasQuit = code === 0 && !this.#isClosing;
        resolve();
      });
      child.once('error', () => resolve());
    });
    this.ended.then(() => {
      this.connection.close();
      this.#removeSocket();
    });
  }

  /** Answers once the browser does. */
  static async start(options: StartOptions): Promise<BrowserProcess> {
    const { path, folder, switches, env, firstProfile } = options;
    prepareProfile(folder, firstProfile.profile, firstProfile.proxy);
    const args = [
      `--user-data-dir=${folder}`,
      // Else it opens the profile that was used last, whose settings are yet to be written.
      `--profile-directory=${firstProfile.profile}`,
      ...switches,
    ];
    const child = spawn(path, args, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Keeps a browser that was built without keys from telling so in every window.
      env: { ...process.env, GOOGLE_API_KEY: 'no', ...env },
    });
    let complaints = '';
    child.stderr?.on('data', (chunk) => {
      complaints = (complaints + chunk).slice(-2_000);
    });
    const browser = new BrowserProcess(child, path, folder);
    browser.#profiles.add(firstProfile.profile);
    const version = await browser.connection.browser.send('Browser.getVersion').catch(() => {
      // Each complaint begins with a place in the browser's own code, which helps nobody.
      const reasons = complaints.replace(/^\[[^\]]*\] /gm, '').trim();
      throw new CodedError('BROWSER_FAILED', `the browser did not start: ${reasons}`);
    });
    const [, major] = /\/(\d+)/.exec(version.product) ?? [];
    if (Number(major) < OLDEST_BROWSER) {
      await browser.close();
      const needed = `Update the browser: ${OLDEST_BROWSER} is the oldest version that works.`;
      throw new CodedError('BROWSER_TOO_OLD', `${version.product} is too old. ${needed}`);
    }
    return browser;
  }

  /**
   * Opens a window without any of the browser's own controls. The protocol has no command for it,
   * but a browser that is started a second time hands its arguments to the first: said over the
   * socket that it uses for that, or with a real second start where there is no such socket.
   */
  async openApplicationWindow(address: string, options: Profile): Promise<void> {
    const { profile, proxy } = options;
    if (!this.#profiles.has(profile)) prepareProfile(this.#folder, profile, proxy);
    this.#profiles.add(profile);
    options.whenUnused?.(() => this.#discard(profile));
    const args = [...rootSwitches(), `--profile-directory=${profile}`, `--app=${address}`];
    try {
      const socket = connect(readlinkSync(join(this.#folder, 'SingletonSocket')));
      await new Promise<void>((resolve, reject) => {
        socket.once('error', reject);
        socket.once('data', () => resolve());
        socket.once('end', () => reject(new Error('the browser did not take the message')));
        // Some browsers read until the sender has nothing more to say, and answer only then.
        socket.end(['START', this.#folder, this.#path, ...args].join('\0'));
      });
      socket.destroy();
    } catch {
      const second = spawn(this.#path, [`--user-data-dir=${this.#folder}`, ...args], {
        stdio: 'ignore',
      });
      second.once('error', () => {});
    }
  }

  /** A browser that was killed has left its socket among the system's temporary files. */
  #removeSocket(): void {
    try {
      const folder = dirname(readlinkSync(join(this.#folder, 'SingletonSocket')));
      for (const name of ['SingletonSocket', 'SingletonCookie']) unlinkSync(join(folder, name));
      rmdirSync(folder);
    } catch {
      // One that ended by itself has left nothing, and some systems have no such socket.
    }
  }

  /** Takes a profile off the disk, with the history of its pages and all that was typed there. */
  #discard(profile: string): void {
    this.#profiles.delete(profile);
    const path = join(this.#folder, profile);
    const timer = setTimeout(() => {
      if (this.#profiles.has(profile)) return;
      rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    }, LAST_WORDS_MS);
    timer.unref();
    // The browser may have written there once more. The application ends with it, so this waits.
    this.ended.then(() => {
      clearTimeout(timer);
      try {
        if (!this.#profiles.has(profile)) rmSync(path, { recursive: true, force: true });
      } catch {
        // A folder that can't be removed now goes at the next start.
      }
    });
  }

  /** Shows an address in the user's own browser: the same program, with the user's own files. */
  openForUser(address: string): void {
    const options = { detached: true, stdio: 'ignore' } as const;
    const browser = spawn(this.#path, [...rootSwitches(), address], options);
    browser.once('error', () => {});
    browser.unref();
  }

  /** Lets the browser write its files; one that does not end by itself is killed. */
  async close(): Promise<void> {
    this.#isClosing = true;
    this.connection.browser.post('Browser.close');
    const timer = setTimeout(() => this.kill(), CLOSE_TIMEOUT_MS);
    await this.ended;
    clearTimeout(timer);
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }
}
