import type { SystemNotification } from '#platform';

const MAX_DISMISSED_TASK_NOTIFICATION_IDS = 512;

/**
 * The system's notifications of one kind, by the id of what they tell. None is shown again once the
 * user has dealt with it, wherever that was.
 */
export class ShownNotifications {
  readonly #shown = new Map<string, SystemNotification>();
  /** Dealt with; the newest last. */
  readonly #dismissedIds = new Set<string>();
  /** Notifications up to this time are dismissed. In milliseconds since the epoch. */
  #dismissedBefore = 0;

  isNews(id: string, createdAt: number): boolean {
    // A task without a time is judged by its id alone.
    return (
      !(createdAt <= this.#dismissedBefore) && !this.#shown.has(id) && !this.#dismissedIds.has(id)
    );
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
  dismiss(id: string): void {
    const notification = this.#shown.get(id);
    this.#shown.delete(id);
    this.#remember(id);
    try {
      notification?.close();
    } catch {
      // The notification is gone already.
    }
  }

  dismissAll(until: number): void {
    this.#dismissedBefore = Math.max(until, this.#dismissedBefore);
    for (const id of [...this.#shown.keys()]) this.dismiss(id);
  }

  #remember(id: string): void {
    this.#dismissedIds.delete(id);
    this.#dismissedIds.add(id);
    const [oldest] = this.#dismissedIds;
    if (this.#dismissedIds.size > MAX_DISMISSED_TASK_NOTIFICATION_IDS && oldest) {
      this.#dismissedIds.delete(oldest);
    }
  }
}
