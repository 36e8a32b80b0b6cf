/** The tooltip that is on screen. There is at most one. */
interface VisibleTooltip {
  owner: object;
  anchor: Element;
  /** Whether the pointer brought it up; leaving the anchor's surroundings then takes it away. */
  byPointer: boolean;
  hide(): void;
}

/** How far the pointer may stray from the anchor, in pixels. */
const POINTER_MARGIN = 4;

let visible: VisibleTooltip | undefined;
let isWatching = false;
/** Where the pointer was last. */
let pointer = { x: Number.NaN, y: Number.NaN };
const waiting = new Set<() => void>();

export function showInSlot(tooltip: VisibleTooltip): void {
  const previous = visible;
  visible = tooltip;
  if (previous && previous.owner !== tooltip.owner) previous.hide();
}

export function leaveSlot(owner: object): void {
  if (visible?.owner === owner) visible = undefined;
}

const hideVisible = () => visible?.hide();

function hideWhenPointerStrays({ target, clientX, clientY }: PointerEvent) {
  if (!visible?.byPointer) return;
  const { anchor } = visible;
  if ((target instanceof Node && anchor.contains(target)) || anchor.matches(':hover')) return;
  const { left, right, top, bottom } = anchor.getBoundingClientRect();
  const isNear =
    clientX >= left - POINTER_MARGIN &&
    clientX <= right + POINTER_MARGIN &&
    clientY >= top - POINTER_MARGIN &&
    clientY <= bottom + POINTER_MARGIN;
  if (!isNear) hideVisible();
}

/**
 * Calls back once the pointer moves. A control that the page has moved under a resting pointer is
 * entered, too, though nobody points at it. Answers a function that ends the waiting.
 */
export function whenPointerMoves(callback: () => void): () => void {
  waiting.add(callback);
  return () => waiting.delete(callback);
}

function followPointer(event: PointerEvent) {
  hideWhenPointerStrays(event);
  const { clientX: x, clientY: y } = event;
  // The browser also tells of a move when the page has moved.
  if (x === pointer.x && y === pointer.y) return;
  pointer = { x, y };
  for (const callback of waiting) callback();
  waiting.clear();
}

/** The listeners of the page that take the visible tooltip away. They stay for good. */
export function watchPage(): void {
  if (isWatching) return;
  isWatching = true;
  window.addEventListener('blur', hideVisible);
  document.addEventListener('visibilitychange', () => document.hidden && hideVisible());
  // Typing hides a tooltip that the pointer has opened: the user no longer looks there.
  const hideForKey = ({ key }: KeyboardEvent) => {
    if (key === 'Escape' || visible?.byPointer) hideVisible();
  };
  window.addEventListener('keydown', hideForKey, true);
  window.addEventListener('pointermove', followPointer, { capture: true, passive: true });
}
