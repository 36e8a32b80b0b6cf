import { pageSelection, prefersReducedMotion } from '#renderer/kit';
import {
  endOf,
  hasLayout,
  hasRecentUserIntent,
  isUserScrollIntent,
  OVERFLOW_TOLERANCE,
  scrollFollowStep,
  scrollIntentContext,
} from './follow-rules.ts';

const USER_INPUTS = ['wheel', 'touchstart', 'touchmove', 'pointerdown', 'keydown'];

/** Smaller corrections are not worth a scroll event, in pixels. */
const RESTORE_THRESHOLD = 0.5;

export interface FollowedList {
  scroller: HTMLElement;
  /** Holds the rows: what grows. */
  content: HTMLElement;
  /** The element on which the user's input is heard, when that is more than the list itself. */
  area?: HTMLElement;
}

/**
 * Keeps the end of a growing list in view until the user scrolls away, and only then lets go. A row
 * that was opened or closed stays where it is instead.
 */
export class ScrollFollow {
  readonly #onJumpChange: (showJump: boolean) => void;
  #showsJump = false;
  #list: FollowedList | undefined;
  #isPinned = true;
  #isVisible = true;
  /** Off while older history is read: its last row is not the end. */
  #followsEnd = true;
  /** The list's last scroll position, whoever scrolled. */
  #lastScrollTop = 0;
  #lastIntentAt = Number.NEGATIVE_INFINITY;
  /** The scroll bar is held, or text is being selected: that may take long. */
  #isPressed = false;
  #frame = 0;
  #anchor: { element: HTMLElement; offset: number } | undefined;

  /** `onJumpChange` hears whether there is a way back to the end to be shown. */
  constructor(onJumpChange: (showJump: boolean) => void) {
    this.#onJumpChange = onJumpChange;
  }

  get isPinned(): boolean {
    return this.#isPinned;
  }

  /** Whether a scroll event of this moment is the user's. */
  get isUserScrolling(): boolean {
    return this.#isPressed || hasRecentUserIntent(performance.now(), this.#lastIntentAt);
  }

  /** Looks after a list, from its end, until the returned function is called. */
  attach(list: FollowedList): () => void {
    const { scroller, content, area = scroller } = list;
    this.#list = list;
    this.pin();

    const noteInput = (event: Event) => {
      const context = scrollIntentContext(event, scroller, content);
      if (!isUserScrollIntent(event.type, context)) return;
      this.#lastIntentAt = performance.now();
      this.#isPressed = event.type === 'pointerdown';
      this.#anchor = undefined;
    };
    // Letting go of a scroll bar is told by the next movement only.
    const notePointer = ({ type, buttons }: PointerEvent) => {
      if (type !== 'pointermove' || buttons === 0) this.#isPressed = false;
    };
    // Text that is being selected must not move on under the pointer.
    const noteSelection = () => {
      const selection = pageSelection();
      if (selection && content.contains(selection.anchorNode) && this.#mayFollow()) this.release();
    };
    const sizes = new ResizeObserver(() => this.#keepPlace());
    sizes.observe(content, { box: 'border-box' });
    sizes.observe(scroller, { box: 'border-box' });
    const ended = new AbortController();
    const options = { passive: true, signal: ended.signal };
    for (const type of USER_INPUTS) area.addEventListener(type, noteInput, options);
    for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const) {
      window.addEventListener(type, notePointer, options);
    }
    document.addEventListener('selectionchange', noteSelection, options);
    return () => {
      ended.abort();
      sizes.disconnect();
      this.#rest();
      this.#list = undefined;
    };
  }

  /** Scrolls to the end and stays there. */
  pin(behavior: ScrollBehavior = 'auto'): void {
    this.#rest();
    this.#setPinned(true);
    this.#scrollToBottom(behavior);
  }

  jumpToLatest(): void {
    this.pin(prefersReducedMotion() ? 'auto' : 'smooth');
  }

  /** Stays where it is: the page has led the user somewhere. */
  release(): void {
    this.#rest();
    this.#setPinned(false);
  }

  /** Keeps a row in its place while it opens or closes. */
  hold(element: HTMLElement): void {
    const offset = this.#offsetOf(element);
    if (offset === undefined) return;
    this.release();
    this.#anchor = { element, offset };
  }

  /** Follows in the next frame, however much changes until then. */
  schedule(): void {
    if (!this.#mayFollow() || this.#frame !== 0 || this.#anchor) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = 0;
      if (this.#mayFollow()) this.#scrollToBottom('auto');
    });
  }

  /** Call it for every scroll event of the list. */
  handleScroll(): void {
    const scroller = this.#list?.scroller;
    const isUser = this.isUserScrolling;
    // A list that follows is put right after each layout. To measure it here would cost another.
    if (!scroller || !this.#isVisible || (this.#isPinned && !isUser)) return;
    if (!hasLayout(scroller)) return;
    const { scrollTop, scrollHeight, clientHeight } = scroller;
    const { releasedFollow, pinned } = scrollFollowStep({
      previousScrollTop: this.#lastScrollTop,
      scrollTop,
      scrollHeight,
      clientHeight,
      wasPinned: this.#isPinned,
      tolerancePx: isUser ? 0 : 1,
    });
    this.#lastScrollTop = scrollTop;
    if (releasedFollow) this.#cancelFrame();
    // A move by the layout is no wish of the user: a list that followed goes on following.
    if (releasedFollow && !isUser) this.schedule();
    else this.#setPinned(pinned);
  }

  /** Whether the end of the list is one to stay at. */
  setFollowsEnd(followsEnd: boolean): void {
    this.#followsEnd = followsEnd;
    if (!followsEnd) this.release();
  }

  /** Moves the list by what has come or gone above the rows in view. */
  shiftBy(distance: number): void {
    const scroller = this.#list?.scroller;
    if (scroller && !this.#isPinned && distance !== 0) this.#moveTo(scroller.scrollTop + distance);
  }

  /** The page itself has scrolled to what somebody looks for. */
  noteScrolled(scrollTop: number): void {
    this.#lastScrollTop = scrollTop;
  }

  /** A list that comes into view again stands where it was left, or at its new end. */
  setVisible(isVisible: boolean): void {
    if (isVisible === this.#isVisible) return;
    this.#isVisible = isVisible;
    this.#rest();
    if (!isVisible) return;
    if (this.#isPinned) this.#scrollToBottom('auto');
    else this.#moveTo(this.#lastScrollTop);
  }

  #mayFollow(): boolean {
    return this.#isPinned && this.#isVisible;
  }

  #setPinned(pinned: boolean): void {
    this.#isPinned = pinned && this.#followsEnd;
    this.#tellJump();
  }

  /** There is no jump to the end while the end is in view. */
  #tellJump(): void {
    const scroller = this.#list?.scroller;
    const rest = scroller ? endOf(scroller) - scroller.scrollTop : 0;
    const showsJump = !this.#isPinned && rest > OVERFLOW_TOLERANCE;
    if (showsJump === this.#showsJump) return;
    this.#showsJump = showsJump;
    this.#onJumpChange(showsJump);
  }

  #cancelFrame(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
  }

  #rest(): void {
    this.#anchor = undefined;
    this.#cancelFrame();
  }

  #moveTo(scrollTop: number): void {
    const scroller = this.#list?.scroller;
    if (!scroller) return;
    scroller.scrollTop = scrollTop;
    this.#lastScrollTop = scroller.scrollTop;
  }

  #scrollToBottom(behavior: ScrollBehavior): void {
    const scroller = this.#list?.scroller;
    if (!scroller || !hasLayout(scroller)) return;
    if (behavior === 'smooth') scroller.scrollTo({ top: endOf(scroller), behavior });
    else this.#moveTo(endOf(scroller));
  }

  /** The distance of a row from the upper edge of the list. */
  #offsetOf(element: HTMLElement): number | undefined {
    const scroller = this.#list?.scroller;
    if (!scroller?.contains(element)) return undefined;
    const top = scroller.getBoundingClientRect().top + scroller.clientTop;
    return element.getBoundingClientRect().top - top;
  }

  #restoreAnchor(): boolean {
    const scroller = this.#list?.scroller;
    if (!scroller || !this.#anchor) return false;
    const { element, offset } = this.#anchor;
    const now = this.#offsetOf(element);
    this.#anchor = undefined;
    if (now === undefined) return false;
    if (Math.abs(now - offset) >= RESTORE_THRESHOLD) {
      this.#moveTo(scroller.scrollTop + now - offset);
    }
    this.#anchor = { element, offset: this.#offsetOf(element) ?? offset };
    return true;
  }

  /** The size of the list or of its box has changed. */
  #keepPlace(): void {
    if (!this.#isVisible) return;
    if (!this.#restoreAnchor() && this.#isPinned) {
      this.#cancelFrame();
      this.#scrollToBottom('auto');
    }
    this.#tellJump();
  }
}
