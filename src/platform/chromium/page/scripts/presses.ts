import type { PageWindow } from './dom.ts';
import type { PageMessage } from './messages.ts';

/**
 * Tells of what the user presses, since some things are done only for a user: saving a file, or
 * showing a picture of a host that the pressed element names in `data-picture-host`, with the mark that
 * the picture's address ends with. What a script presses does not count. Runs in pages as source text.
 */
export function tellPresses(window: PageWindow, post: (message: PageMessage) => void): void {
  const first = { capture: true };
  window.addEventListener(
    'pointerdown',
    ({ isTrusted }) => {
      if (isTrusted) post(['touch']);
    },
    first,
  );
  window.addEventListener(
    'keydown',
    ({ isTrusted, code }) => {
      if (isTrusted && /^(Space|Enter|NumpadEnter)$/.test(code)) post(['press']);
    },
    first,
  );
  window.addEventListener(
    'click',
    (event) => {
      if (!event.isTrusted) return;
      for (const element of event.composedPath()) {
        const host = element.dataset?.pictureHost;
        if (host) post(['pictures', host]);
      }
    },
    first,
  );
}
