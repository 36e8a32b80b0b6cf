import type { Backends, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { reasonOf } from '#main/network';
import { APP_VERSION } from '#shared/app';
import { messageOf } from '#shared/errors';
import type { UpdatePreference, UpdateState } from '#shared/ipc';
import { TESSARY_ORIGIN } from '#shared/models';
import { formatChangelogNotes } from '#shared/release-notes';
import { resolveUpdateCacheOverride } from './cache.ts';
import { downloadSiteFor, findRelease, type Release } from './feed.ts';
import type { UpdateInstaller } from './installer.ts';
import { ManualUpdateReminderTracker } from './reminders.ts';

const AUTO_CHECK_INITIAL_DELAY_MS = 15_000;
const AUTO_CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;
const AUTO_CHECK_TIMEOUT_MS = 8000;
const MANUAL_CHECK_TIMEOUT_MS = 15_000;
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
  installer?: UpdateInstaller;
  currentVersion?: string;
  /** The download site. */
  origin?: string;
  platform?: string;
  arch?: string;
  env?: NodeJS.ProcessEnv;
}

const isUpdatePreference = (value: unknown): value is UpdatePreference =>
  value === 'automatic' || value === 'manual';

/** A check that has got no answer in its time. It goes on, and may still find something. */
class CheckTimeout extends Error {
  readonly code = 'UPDATE_CHECK_TIMEOUT';
  constructor() {
    super('update check timed out');
  }
}

function withinTime<Value>(work: Promise<Value>, ms: number): Promise<Value> {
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
  readonly #installer: UpdateInstaller | undefined;
  readonly #feedUrl: string | undefined;
  readonly #currentVersion: string;
  readonly #reminders = new ManualUpdateReminderTracker();
  #state: UpdateState;
  /** The release on offer. */
  #release: Release | undefined;
  #settingsLoaded: Promise<void> | undefined;
  /** Counts the user's choices: one that is made while the settings are read counts more. */
  #preferenceRevision = 0;
  #isInstalling = false;
  #isDisposed = false;
  #isStarted = false;
  #timers: NodeJS.Timeout[] = [];
  #searches = 0;

  constructor(options: AppUpdaterOptions) {
    const { isPackaged, currentVersion = APP_VERSION } = options;
    const { platform = process.platform, arch = process.arch, env = process.env } = options;
    const site = downloadSiteFor(options.origin ?? TESSARY_ORIGIN, platform, arch);
    this.#options = options;
    this.#feedUrl = isPackaged ? site.feedUrl : undefined;
    this.#installer = this.#feedUrl ? options.installer : undefined;
    this.#currentVersion = currentVersion;
    const preference = this.#installer?.defaultPreference ?? 'manual';
    this.#state = {
      mode: this.#feedUrl ? this.#modeFor(preference) : 'disabled',
      isDevelopmentBuild: !isPackaged,
      preference,
      defaultPreference: preference,
      automaticSupported: this.#installer !== undefined,
      manualReminder: false,
      status: 'idle',
      currentVersion,
      releasesUrl: site.releasesUrl,
      manual: false,
    };
    if (this.#state.mode === 'manual' && resolveUpdateCacheOverride(env)) {
      const message = 'update cache relocation is not supported on this target';
      this.#log('warn', message, { platform });
    }
  }

  getState(): UpdateState {
    return this.#state;
  }

  /** Once it has handed over to the installer, the application must quit without a question. */
  isInstallingUpdate(): boolean {
    return this.#isInstalling;
  }

  /** Checks a moment after the start, and then every few hours. */
  async startAutoCheck(): Promise<void> {
    if (this.#isStarted || this.#state.mode === 'disabled') return;
    this.#isStarted = true;
    await this.#installer?.cache.reclaimLegacyCache();
    await this.#loadSettings();
    if (this.#isDisposed) return;
    // What a check finds, or why it failed, stands in the state.
    const check = () => void this.check().catch(() => {});
    this.#timers = [
      setTimeout(check, AUTO_CHECK_INITIAL_DELAY_MS),
      setInterval(check, AUTO_CHECK_INTERVAL_MS),
    ];
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const timer of this.#timers) clearTimeout(timer);
  }

  /** Fails only when the user asked; a check that nobody waits for just says so in the state. */
  async check({ manual = false } = {}): Promise<UpdateState> {
    await this.#loadSettings();
    const { mode, status } = this.#state;
    if (!this.#feedUrl || mode === 'disabled') {
      throw new Error('updates are disabled in development builds');
    }
    if (status === 'checking' || status === 'downloading' || status === 'downloaded') {
      return this.#state;
    }
    this.#setState({ manual, status: 'checking', error: undefined });
    const search = this.#search(this.#feedUrl);
    try {
      await withinTime(search, manual ? MANUAL_CHECK_TIMEOUT_MS : AUTO_CHECK_TIMEOUT_MS);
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

  async download(): Promise<UpdateState> {
    if (!this.#installer || this.#state.mode !== 'in-app') {
      throw new Error('in-app download is not supported on this install');
    }
    const { status } = this.#state;
    if (status !== 'downloading' && status !== 'downloaded') await this.#download(this.#installer);
    return this.#state;
  }

  install(): void {
    const { mode, status } = this.#state;
    if (!this.#installer || mode !== 'in-app' || status !== 'downloaded') {
      throw new Error('no downloaded update to install');
    }
    this.#isInstalling = true;
    this.#installer.quitAndInstall();
  }

  openReleases(): Promise<void> {
    return this.#options.safeOpenExternal(this.#state.releasesUrl);
  }

  /** Follows the user's choice; anything else changes nothing. */
  setPreference(preference: unknown): void {
    if (!isUpdatePreference(preference)) return;
    this.#preferenceRevision += 1;
    const { mode } = this.#state;
    this.#applyPreference(preference);
    if (mode === 'manual' && this.#state.mode === 'in-app') this.check().catch(() => {});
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
    const offer = {
      availableVersion: this.#release?.version,
      releaseNotes: this.#notes(),
      progressPercent: undefined,
      error: undefined,
    };
    const installer = this.#state.mode === 'in-app' ? this.#installer : undefined;
    if (!this.#release) {
      this.#setState({ ...offer, status: 'up-to-date', manualReminder: false });
      void installer?.cache.discardDownloadedInstaller();
    } else if (installer) {
      this.#setState({ ...offer, manualReminder: false });
      this.#download(installer).catch(() => {});
    } else {
      this.#setState({ ...offer, status: 'available', manualReminder: this.#remind() });
    }
  }

  async #download(installer: UpdateInstaller): Promise<void> {
    const isWanted = () => this.#state.mode === 'in-app';
    this.#setState({ status: 'downloading', progressPercent: 0, error: undefined });
    try {
      await installer.download((percent) => {
        if (isWanted()) this.#setState({ progressPercent: Math.round(percent) });
      });
      if (isWanted()) this.#setState({ status: 'downloaded', progressPercent: 100 });
    } catch (error) {
      throw this.#fail(error, isWanted());
    }
  }

  /** A release that was found stays on offer when a later check fails. */
  #offerOr(status: UpdateState['status']): UpdateState['status'] {
    return this.#release && this.#state.mode === 'manual' ? 'available' : status;
  }

  /** Says what went wrong, in words that the user can do something with. */
  #fail(error: unknown, isShown: boolean, status: UpdateState['status'] = 'error'): Error {
    const reason = reasonOf(error);
    this.#log('warn', 'updater error', reason);
    if (isShown) this.#setState({ status, error: reason });
    return new Error(reason, { cause: error });
  }

  /** Reads what the last run has left, once: also later callers get by with what a failure left. */
  #loadSettings(): Promise<void> {
    this.#settingsLoaded ??= this.#readSettings();
    return this.#settingsLoaded;
  }

  async #readSettings(): Promise<void> {
    const revision = this.#preferenceRevision;
    let preference: UpdatePreference = 'manual';
    try {
      const settings = await this.#options.backends.host().call('settings.get');
      this.#reminders.hydrate(settings.lastNotifiedUpdateVersion);
      const { updatePreference } = settings;
      preference = isUpdatePreference(updatePreference)
        ? updatePreference
        : this.#state.defaultPreference;
    } catch (error) {
      this.#log('warn', 'update preferences unavailable', { detail: messageOf(error) });
    }
    if (revision === this.#preferenceRevision && !this.#isDisposed) {
      this.#applyPreference(preference);
    }
  }

  #modeFor(preference: UpdatePreference): UpdateState['mode'] {
    return this.#installer && preference === 'automatic' ? 'in-app' : 'manual';
  }

  #applyPreference(wanted: UpdatePreference): void {
    const preference = this.#installer ? wanted : 'manual';
    if (preference === this.#state.preference) return;
    const mode = this.#modeFor(preference);
    const isManual = mode === 'manual';
    const { status } = this.#state;
    const wasFetched = isManual && (status === 'downloading' || status === 'downloaded');
    this.#setState({
      mode,
      preference,
      manualReminder: isManual && this.#remind(),
      ...(wasFetched && {
        status: this.#release ? 'available' : 'idle',
        progressPercent: undefined,
      }),
    });
  }

  /** Whether the user is to be told of the release on offer. */
  #remind(): boolean {
    const lastNotifiedUpdateVersion = this.#release?.version;
    if (!lastNotifiedUpdateVersion) return false;
    const { show, isNew } = this.#reminders.observe(lastNotifiedUpdateVersion);
    if (isNew) void this.#store({ lastNotifiedUpdateVersion });
    return show;
  }

  async #store(settings: { lastNotifiedUpdateVersion: string }): Promise<void> {
    try {
      await this.#options.backends.host().call('settings.set', settings);
    } catch (error) {
      const data = { detail: messageOf(error), version: settings.lastNotifiedUpdateVersion };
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
    if (this.#isDisposed) return;
    this.#state = { ...this.#state, ...change };
    this.#options.sendToRenderer('updatesState', this.#state);
  }

  #log(level: 'info' | 'warn', message: string, data: unknown): void {
    this.#options.logger.app('updater', level, message, { data });
  }
}
