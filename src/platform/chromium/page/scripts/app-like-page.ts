import type { KeyCombination, KeyPress } from '../../../contract/pages.ts';
import type { createBrowserKeys } from './browser-keys.ts';
import type {
  PageDragEvent,
  PageElement,
  PageEvent,
  PageKeyEvent,
  PageNavigateEvent,
  PagePointerEvent,
  PageWindow,
} from './dom.ts';
import type { PageMessage } from './messages.ts';

/**
 * Makes a page behave as an application's window does, and not as a browser's tab: no browser
 * menus, shortcuts or new tabs, and a close that can be refused. The page's own listeners come
 * first; what they have dealt with is left alone. Runs in pages as source text.
 */
export function makeAppLike(
  window: PageWindow,
  { canBeClosed, codesBySign }: { canBeClosed: boolean; codesBySign: Record<string, string> },
  isBrowserKey: ReturnType<typeof createBrowserKeys>,
  post: (message: PageMessage) => void,
  keepsKey: (key: KeyPress) => boolean,
): void {
  const BUBBLING = 3;
  const refuse = (event: PageEvent) => event.preventDefault();
  // Hears events after the page, also where it lets them go no further than to one of its elements.
  const last = (type: string, listener: (event: never) => void) => {
    const hear = (event: PageEvent) => {
      const isLast = event.currentTarget === window && event.eventPhase === BUBBLING;
      if (event.cancelBubble || isLast) listener(event as never);
    };
    const follow = (event: PageEvent) => {
      for (const node of event.composedPath()) {
        for (const capture of [true, false]) {
          node.removeEventListener(type, hear, { capture });
          node.addEventListener(type, hear, { capture });
        }
      }
    };
    window.addEventListener(type, follow, { capture: true });
  };

  last('contextmenu', refuse);
  // Dropped files and links would take the place of the page. Fields take texts, or files.
  const refuseDrop = (event: PageDragEvent) => {
    const { dataTransfer, defaultPrevented } = event;
    if (defaultPrevented || !dataTransfer) return;
    const hasFiles = dataTransfer.types.includes('Files');
    const taker = hasFiles ? 'input[type=file]:enabled' : ':read-write';
    if (event.composedPath()[0]?.matches?.(taker)) return;
    event.preventDefault();
    // Whoever prevents the default takes what is dragged, unless they say this.
    dataTransfer.dropEffect = 'none';
  };
  last('dragover', refuseDrop);
  last('drop', refuseDrop);
  if (canBeClosed) window.addEventListener('beforeunload', refuse);
  // A film can be anything that the page draws, and would float over all other windows.
  last('enterpictureinpicture', () => window.document.exitPictureInPicture().catch(() => {}));

  // All others start a program, and the browser would ask about that over the page.
  const isPage = (address: string) => /^(https?|file|blob|data|about|javascript):/.test(address);
  window.navigation.addEventListener('navigate', (event: PageNavigateEvent) => {
    if (!isPage(event.destination.url)) event.preventDefault();
  });

  // Letters and signs count as they are written on the key, as for the browser: where an American
  // keyboard has its "Q", a French one has "A". Keys of other scripts go by their place.
  const combinationOf = (event: PageKeyEvent): KeyCombination => {
    const letter = /^[a-z]$/i.test(event.key) ? `Key${event.key.toUpperCase()}` : undefined;
    // Some keyboards type a sign only with Shift.
    const sign = codesBySign[event.key];
    return {
      code: (!event.altKey && (letter ?? sign)) || event.code,
      alt: event.altKey,
      control: event.ctrlKey,
      meta: event.metaKey,
      shift: event.shiftKey && (event.altKey || !sign),
    };
  };
  // Typed text is none of anybody's business; what may be a command is asked about.
  const isCommand = ({ code, alt, control, meta }: KeyCombination) =>
    /^F\d+$/.test(code) || ((alt || control || meta) && !/^(Alt|Control|Meta|Shift)/.test(code));
  const ask = (event: PageKeyEvent) => {
    // A page from elsewhere could press the window's keys by itself.
    const combination = combinationOf(event);
    if (!event.isTrusted || !isCommand(combination)) return;
    if (!keepsKey({ type: event.type === 'keyup' ? 'up' : 'down', ...combination })) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', ask, { capture: true });
  window.addEventListener('keyup', ask, { capture: true });

  last('keydown', (event: PageKeyEvent) => {
    if (isBrowserKey(combinationOf(event))) event.preventDefault();
  });
  last('mouseup', (event: PagePointerEvent) => {
    // The buttons that go back and forward.
    if (event.button > 2) event.preventDefault();
  });

  const openLink = (event: PagePointerEvent) => {
    if (event.defaultPrevented || event.button > 1) return;
    const link = event
      .composedPath()
      .find(({ localName, href }: PageElement) => /^(a|area)$/.test(localName ?? '') && href);
    if (!link) return;
    const isElsewhere = !!link.target && !/^_(self|top|parent)$/.test(link.target);
    if (!isElsewhere && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) {
      return;
    }
    event.preventDefault();
    post(['open', String(link.href)]);
  };
  last('click', openLink);
  last('auxclick', openLink);
}
