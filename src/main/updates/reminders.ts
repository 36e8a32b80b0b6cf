const MAX_VERSION_LENGTH = 128;

/** Decides whether the user is to be told of a version: once, also across restarts. */
export class ManualUpdateReminderTracker {
  #lastNotifiedVersion: string | undefined;
  /** The one of this run, and whether the user is told of it until the run ends. */
  #activeVersion: string | undefined;
  #activeReminder = false;

  /** Takes the version that an earlier run has stored. */
  hydrate(version: unknown): void {
    if (typeof version === 'string' && version && version.length <= MAX_VERSION_LENGTH) {
      this.#lastNotifiedVersion = version;
    }
  }

  /** `persist`: the user is told of it for the first time, which is to be stored. */
  observe(version: string): { show: boolean; persist: boolean } {
    if (this.#activeVersion === version) return { show: this.#activeReminder, persist: false };
    this.#activeVersion = version;
    this.#activeReminder = version !== this.#lastNotifiedVersion;
    this.#lastNotifiedVersion = version;
    return { show: this.#activeReminder, persist: this.#activeReminder };
  }
}
