/** A downward move that ends this near the end follows it again, in pixels. */
const END_ZONE = 48;
/** A scroll event this soon after an input is the user's, in milliseconds. */
const USER_INTENT_MS = 200;
/** Earlier history is wanted from here on, in pixels. */
const TOP_ZONE = 120;

/** How far content may exceed its box before there is anything to scroll: heights are rounded. */
export const OVERFLOW_TOLERANCE = 1;

const SCROLL_KEYS = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '];
const EDITABLE = "input, textarea, [contenteditable='true']";
const INTERACTIVE = [
  "button, a, input, textarea, select, summary, [contenteditable='true']",
  "[role='button'], [role='link'], [role='tab'], [role='menuitem']",
  "[role='checkbox'], [role='switch'], [role='radio']",
].join(', ');

export const isScrollKey = (key: string) => SCROLL_KEYS.includes(key);

type Extent = Pick<HTMLElement, 'scrollTop' | 'scrollHeight' | 'clientHeight'>;

/** The scroll position at which the end of a list is in view. */
export const endOf = ({ scrollHeight, clientHeight }: Extent) =>
  Math.max(0, scrollHeight - clientHeight);

export const overflows = ({ scrollHeight, clientHeight }: Extent) =>
  scrollHeight > clientHeight + OVERFLOW_TOLERANCE;

export interface Scrolled extends Extent {
  previousScrollTop: number;
  wasPinned: boolean;
  /** Movement up to this many pixels is none. */
  tolerancePx?: number;
}

/**
 * The effect of one scroll event. Whether the user or the layout has scrolled is decided elsewhere.
 */
export function scrollFollowStep(scrolled: Scrolled) {
  const { previousScrollTop, scrollTop, wasPinned, tolerancePx = 0 } = scrolled;
  const distanceFromBottom = Math.max(0, endOf(scrolled) - scrollTop);
  const movedUp = scrollTop < previousScrollTop - tolerancePx;
  const movedDown = scrollTop > previousScrollTop + tolerancePx;
  const releasedFollow = movedUp && distanceFromBottom > 0;
  const pinned = !releasedFollow && (wasPinned || (movedDown && distanceFromBottom < END_ZONE));
  return { distanceFromBottom, movedUp, movedDown, releasedFollow, pinned, showJump: !pinned };
}

export const hasRecentUserIntent = (now: number, lastIntentAt: number) =>
  now - lastIntentAt <= USER_INTENT_MS;

export interface ScrollIntentContext {
  /** A list within this one scrolls instead. */
  nestedOwner: boolean;
  editable: boolean;
  interactive: boolean;
  /** Within the list, or on its scroll bar. */
  onSurface: boolean;
  key?: string;
}

export function scrollIntentContext(
  event: Event,
  scrollElement: HTMLElement,
  contentElement: HTMLElement | null,
): ScrollIntentContext {
  const target = event.target instanceof Element ? event.target : null;
  const owner = target?.closest<HTMLElement>('[data-scroll-owner]');
  return {
    nestedOwner:
      owner && owner !== scrollElement && scrollElement.contains(owner ?? null)
        ? overflows(owner as HTMLElement)
        : false,
    editable: Boolean(target?.closest(EDITABLE)),
    interactive: Boolean(target?.closest(INTERACTIVE)),
    onSurface: target !== null && (target === contentElement || scrollElement.contains(target)),
    ...(event instanceof KeyboardEvent && { key: event.key }),
  };
}

/** Whether an input scrolls the list. A click on a button in it does not, nor typing. */
export function isUserScrollIntent(type: string, context: ScrollIntentContext): boolean {
  const { nestedOwner, editable, interactive, onSurface, key = '' } = context;
  if (nestedOwner) return false;
  switch (type) {
    case 'wheel':
    case 'touchstart':
    case 'touchmove':
      return true;
    case 'keydown':
      // The browser brings into view what gets the focus.
      if (key === 'Tab') return true;
      // The space bar presses what has the focus.
      return isScrollKey(key) && !editable && !(key === ' ' && interactive);
    case 'pointerdown':
      return onSurface && !interactive;
    default:
      return false;
  }
}

/** A hidden list has none: its positions mean nothing. */
export const hasLayout = ({ clientHeight, scrollHeight }: Extent) =>
  clientHeight > 0 && scrollHeight > 0;

/** Whether the reader has come to the beginning of what is there. */
export function isNearTop(element: Extent, pinned = false): boolean {
  if (!hasLayout(element) || (pinned && overflows(element))) return false;
  return element.scrollTop <= TOP_ZONE;
}
