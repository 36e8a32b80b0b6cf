import type { SystemNotification } from '#platform';

const MAX_REMEMBERED = 512;

/**
 * The system's notifications of one kind, by the id of what they tell. None is shown again once the
 * user has dealt with it, wherever that was.
 */
export class ShownNotifications {
  readonly #shown = new Map<string, SystemNotification>();
  /** Dealt with; the newest last. */
  readonly #settled = new Set<string>();
  /** Notifications up to this time are settled. In milliseconds since the epoch. */
  #settledUntil = 0;

  isNews(id: string, createdAt: number): boolean {
    // A task without a time is judged by its id alone.
    return !(createdAt <= this.#settledUntil) && !this.#shown.has(id) && !this.#settled.has(id);
  }

  follow(id: string, notification: SystemNotification): void {
    this.#shown.set(id, notification);
    const release = () => this.#shown.get(id) === notification && this.#shown.delete(id);
    const settle = () => {
      if (release()) this.#remember(id);
    };
    notification.onClick(settle);
    notification.onClose(settle);
    notification.onFailed(release);
  }

  /** Takes it off the screen, and keeps it from ever getting there. */
  settle(id: string): void {
    const notification = this.#shown.get(id);
    this.#shown.delete(id);
    this.#remember(id);
    try {
      notification?.close();
    } catch {
      // The notification is gone already.
    }
  }

  settleAll(until: number): void {
    this.#settledUntil = Math.max(until, this.#settledUntil);
    for (const id of [...this.#shown.keys()]) this.settle(id);
  }

  #remember(id: string): void {
    this.#settled.delete(id);
    this.#settled.add(id);
    const [oldest] = this.#settled;
    if (this.#settled.size > MAX_REMEMBERED && oldest) this.#settled.delete(oldest);
  }
}
