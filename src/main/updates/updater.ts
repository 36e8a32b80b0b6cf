import type { Backends, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { reasonOf } from '#main/network';
import { APP_VERSION } from '#shared/app';
import { messageOf } from '#shared/errors';
import type { UpdateState } from '#shared/ipc';
import { TESSARY_ORIGIN } from '#shared/models';
import { formatChangelogNotes } from '#shared/release-notes';
import { findRelease, platformUpdateFeed, type Release } from './feed.ts';
import { ManualUpdateReminderTracker } from './reminders.ts';

const AUTO_CHECK_INITIAL_DELAY_MS = 15_000;
const AUTO_CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;
const AUTO_CHECK_TIMEOUT_MS = 8000;
const MANUAL_CHECK_TIMEOUT_MS = 15_000;
const UPDATE_CHECK_TIMEOUT_CODE = 'UPDATE_CHECK_TIMEOUT';
const MAX_FEED_NOTES_LENGTH = 65_536;

export interface AppUpdaterOptions {
  logger: Pick<Logger, 'app'>;
  sendToRenderer: SendToRenderer;
  backends: Backends;
  /** False for a build that runs from its sources: it gets no updates. */
  isPackaged: boolean;
  /** The language of the interface. */
  getLocale(): string;
  /** Checks the address, and opens it in the browser. */
  safeOpenExternal(url: string): Promise<void>;
  currentVersion?: string;
  /** The download site. */
  origin?: string;
  platform?: string;
  arch?: string;
}

/** A check that has got no answer in its time. It goes on, and may still find something. */
class CheckTimeout extends Error {
  readonly code = UPDATE_CHECK_TIMEOUT_CODE;
  constructor() {
    super('update check timed out');
  }
}

function raceWithTimeout<Value>(work: Promise<Value>, ms: number): Promise<Value> {
  let timer: NodeJS.Timeout;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new CheckTimeout()), ms);
    timer.unref();
  });
  return Promise.race([work, timeout]).finally(() => clearTimeout(timer));
}

/** Looks for new versions, by itself and when the user asks, and tells the page how that stands. */
export class AppUpdaterController {
  readonly #options: AppUpdaterOptions;
  readonly #feedUrl: string | undefined;
  readonly #currentVersion: string;
  readonly #reminders = new ManualUpdateReminderTracker();
  #state: UpdateState;
  /** The release on offer. */
  #release: Release | undefined;
  #settingsLoaded: Promise<void> | undefined;
  #disposed = false;
  #autoCheckStarted = false;
  #timers: NodeJS.Timeout[] = [];
  #searches = 0;

  constructor(options: AppUpdaterOptions) {
    const { isPackaged, currentVersion = APP_VERSION } = options;
    const { platform = process.platform, arch = process.arch } = options;
    const site = platformUpdateFeed(options.origin ?? TESSARY_ORIGIN, platform, arch);
    this.#options = options;
    this.#feedUrl = isPackaged ? site.feedUrl : undefined;
    this.#currentVersion = currentVersion;
    this.#state = {
      mode: this.#feedUrl ? 'manual' : 'disabled',
      isDevelopmentBuild: !isPackaged,
      preference: 'manual',
      defaultPreference: 'manual',
      automaticSupported: false,
      manualReminder: false,
      status: 'idle',
      currentVersion,
      releasesUrl: site.releasesUrl,
      manual: false,
    };
  }

  getState(): UpdateState {
    return this.#state;
  }

  /** Checks a moment after the start, and then every few hours. */
  async startAutoCheck(): Promise<void> {
    if (this.#autoCheckStarted || this.#state.mode === 'disabled') return;
    this.#autoCheckStarted = true;
    await this.#ensureSettingsLoaded();
    if (this.#disposed) return;
    // The result or failure of a check stands in the state.
    const check = () => void this.check().catch(() => {});
    this.#timers = [
      setTimeout(check, AUTO_CHECK_INITIAL_DELAY_MS),
      setInterval(check, AUTO_CHECK_INTERVAL_MS),
    ];
  }

  dispose(): void {
    this.#disposed = true;
    for (const timer of this.#timers) clearTimeout(timer);
  }

  /** Fails only when the user asked; a check that nobody waits for just says so in the state. */
  async check({ manual = false } = {}): Promise<UpdateState> {
    await this.#ensureSettingsLoaded();
    if (!this.#feedUrl) {
      throw new Error('updates are disabled in development builds');
    }
    const { status } = this.#state;
    if (status === 'checking') return this.#state;
    this.#setState({ manual, status: 'checking', error: undefined });
    const search = this.#search(this.#feedUrl);
    try {
      await raceWithTimeout(search, manual ? MANUAL_CHECK_TIMEOUT_MS : AUTO_CHECK_TIMEOUT_MS);
    } catch (error) {
      if (error instanceof CheckTimeout) {
        search.catch(() => {});
        if (manual) this.#setState({ status: this.#offerOr('error'), error: error.message });
        else if (this.#state.status === 'checking') {
          this.#setState({ status: this.#offerOr('idle') });
        }
      }
      if (manual) throw error;
    }
    return this.#state;
  }

  openReleases(): Promise<void> {
    return this.#options.safeOpenExternal(this.#state.releasesUrl);
  }

  /** After a change of the language. What the download site wrote stays as it is. */
  refreshReleaseNotes(): void {
    const releaseNotes = this.#notes();
    if (releaseNotes !== this.#state.releaseNotes) this.#setState({ releaseNotes });
  }

  async #search(feedUrl: string): Promise<void> {
    this.#searches += 1;
    const search = this.#searches;
    // One that took too long may still answer, but not after a later one has begun.
    const isLast = () => search === this.#searches;
    try {
      const release = await findRelease(feedUrl, this.#currentVersion);
      if (!isLast()) return;
      this.#release = release;
    } catch (error) {
      throw this.#fail(error, isLast(), this.#offerOr('error'));
    }
    this.#setState({
      availableVersion: this.#release?.version,
      releaseNotes: this.#notes(),
      error: undefined,
      status: this.#release ? 'available' : 'up-to-date',
      manualReminder: this.#release ? this.#manualReminderFor(this.#release.version) : false,
    });
  }

  /** A release that was found stays on offer when a later check fails. */
  #offerOr(status: UpdateState['status']): UpdateState['status'] {
    return this.#release ? 'available' : status;
  }

  /** Says what went wrong, in words that the user can do something with. */
  #fail(error: unknown, isShown: boolean, status: UpdateState['status']): Error {
    const reason = reasonOf(error);
    this.#log('warn', 'updater error', reason);
    if (isShown) this.#setState({ status, error: reason });
    return new Error(reason, { cause: error });
  }

  /** Reads what the last run has left, once: also later callers get by with what a failure left. */
  #ensureSettingsLoaded(): Promise<void> {
    this.#settingsLoaded ??= this.#readSettings();
    return this.#settingsLoaded;
  }

  async #readSettings(): Promise<void> {
    try {
      const settings = await this.#options.backends.host().call('settings.get');
      this.#reminders.hydrate(settings.lastNotifiedUpdateVersion);
    } catch (error) {
      this.#log('warn', 'update preferences unavailable', { detail: messageOf(error) });
    }
  }

  /** Whether the user is to be told of a release. */
  #manualReminderFor(version: string): boolean {
    const { show, persist } = this.#reminders.observe(version);
    if (persist) void this.#persistLastNotifiedVersion(version);
    return show;
  }

  async #persistLastNotifiedVersion(version: string): Promise<void> {
    try {
      const { backends } = this.#options;
      await backends.host().call('settings.set', { lastNotifiedUpdateVersion: version });
    } catch (error) {
      const data = { detail: messageOf(error), version };
      this.#log('warn', 'manual update reminder persistence failed', data);
    }
  }

  /** Those of the download site, else those that came with this version. */
  #notes(): string | undefined {
    if (!this.#release) return undefined;
    const { version, notes } = this.#release;
    return (
      notes?.slice(0, MAX_FEED_NOTES_LENGTH) ??
      formatChangelogNotes(version, this.#options.getLocale())
    );
  }

  #setState(change: Partial<UpdateState>): void {
    if (this.#disposed) return;
    this.#state = { ...this.#state, ...change };
    this.#options.sendToRenderer('updatesState', this.#state);
  }

  #log(level: 'info' | 'warn', message: string, data: unknown): void {
    this.#options.logger.app('updater', level, message, { data });
  }
}
