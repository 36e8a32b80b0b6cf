import type { SystemNotification } from '../../contract/index.ts';
import { NotificationOutcomes } from '../../support/notification-outcomes.ts';
import type { NoticeOutcome } from './scripts/messages.ts';

export interface PageNotifierOptions {
  show(id: number, title: string, body: string): void;
  close(id: number): void;
  /** Takes over notifications that may outlive the page on the screen. */
  leave(notices: NotificationOutcomes[]): void;
}

/** The notifications that a page shows for the application. */
export class PageNotifier {
  readonly #with: PageNotifierOptions;
  readonly #shown = new Map<number, NotificationOutcomes>();
  #last = 0;

  constructor(options: PageNotifierOptions) {
    this.#with = options;
  }

  show({ title, body }: { title: string; body: string }): SystemNotification {
    this.#last += 1;
    const id = this.#last;
    const outcomes = new NotificationOutcomes();
    this.#shown.set(id, outcomes);
    this.#with.show(id, title, body);
    return outcomes.notification(() => this.#with.close(id));
  }

  hear(id: number, outcome: NoticeOutcome): void {
    const outcomes = this.#shown.get(id);
    if (outcome === 'show') outcomes?.shown.emit();
    else if (outcome === 'click') outcomes?.clicked.emit();
    else {
      this.#shown.delete(id);
      if (outcome === 'close') outcomes?.closed.emit();
      else outcomes?.failed.emit('the browser did not show the notification');
    }
  }

  /** The page will hear of no notification any more. */
  end(): void {
    this.#with.leave([...this.#shown.values()]);
    this.#shown.clear();
  }
}
