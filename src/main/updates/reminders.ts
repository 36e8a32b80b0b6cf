const MAX_VERSION_LENGTH = 128;

/** Decides whether the user is to be told of a version: once, also across restarts. */
export class ManualUpdateReminderTracker {
  #lastNotified: string | undefined;
  /** Of this run, and whether the user is told of it until the run ends. */
  #active: { version: string; show: boolean } | undefined;

  /** Takes the version that an earlier run has stored. */
  hydrate(version: unknown): void {
    if (typeof version === 'string' && version && version.length <= MAX_VERSION_LENGTH) {
      this.#lastNotified = version;
    }
  }

  /** `isNew`: the user is told of it for the first time, which is to be stored. */
  observe(version: string): { show: boolean; isNew: boolean } {
    if (this.#active?.version === version) return { show: this.#active.show, isNew: false };
    const isNew = version !== this.#lastNotified;
    this.#active = { version, show: isNew };
    this.#lastNotified = version;
    return { show: isNew, isNew };
  }
}
