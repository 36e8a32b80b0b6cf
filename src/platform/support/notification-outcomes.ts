import type { SystemNotification } from '../contract/index.ts';
import { Emitter } from './emitter.ts';

/** The events of a notification, raised by the part that shows it. */
export class NotificationOutcomes {
  readonly shown = new Emitter();
  readonly clicked = new Emitter();
  readonly closed = new Emitter();
  readonly failed = new Emitter<string>();

  notification(close: () => void): SystemNotification {
    return {
      close,
      onShow: this.shown.event,
      onClick: this.clicked.event,
      onClose: this.closed.event,
      onFailed: this.failed.event,
    };
  }
}
