import './sortable.css';
import {
  type KeyboardEvent,
  type ReactNode,
  type PointerEvent as ReactPointerEvent,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from '../elements.ts';
import { portalToBody, useEscape } from '../overlays.tsx';
import { type ListMove, neighbourTarget } from './move-in-list.ts';

export interface SortableOptions {
  /** The items that can be moved, in their order. */
  items: readonly { id: string }[];
  /** Dragging one of these takes all of them along. */
  selected?: ReadonlySet<string>;
  /** Whether they may go beside an item; anywhere unless it is given. */
  canDrop?(moved: readonly string[], target: string): boolean;
  onMove(moved: readonly string[], to: ListMove): void;
  /** The chip that hangs at the pointer during a drag. */
  chip(moved: readonly string[]): ReactNode;
  disabled?: boolean;
  /** The items stand side by side. */
  isRow?: boolean;
}

interface Drag {
  pointerId: number;
  id: string;
  /** The dragged items, once the pointer has gone far enough, and the place where they would go. */
  moved?: readonly string[];
  drop?: ListMove | undefined;
  start: { x: number; y: number };
  at: { x: number; y: number };
  /**
   * The scroll area of the item that the pointer was over last: items may stand in several lists.
   */
  scroller?: Element | undefined;
  frame: number;
  release(): void;
}

const THRESHOLD = 8;
/** The list scrolls while the pointer is so close to its ends, by so much a frame at most. */
const SCROLL_ZONE = 32;
const SCROLL_STEP = 12;

/**
 * A list whose items are moved by dragging them, and by the arrow keys on handles that the keyboard
 * has gone to. Spread `itemProps` over an item, `handleProps` over the part of it that one drags (it
 * may be the item), add `classNameOf` to the item's class, and draw `chip` anywhere.
 */
export function useSortable(options: SortableOptions) {
  const {
    items,
    selected,
    canDrop = () => true,
    onMove,
    disabled = false,
    isRow = false,
  } = options;
  const list = useId();
  const drag = useRef<Drag>(undefined);
  /** The handle that was pressed and not dragged, for as long as it has the focus. */
  const pressed = useRef<EventTarget>(undefined);
  const chip = useRef<HTMLDivElement>(null);
  const [moved, setMoved] = useState<readonly string[]>();
  const [drop, setDrop] = useState<ListMove>();

  const takenWith = (id: string) =>
    selected?.has(id) ? items.flatMap((item) => (selected.has(item.id) ? item.id : [])) : [id];

  const end = () => {
    drag.current?.release();
    drag.current = undefined;
    setMoved(undefined);
    setDrop(undefined);
  };
  useEscape(moved !== undefined, () => {
    end();
    window.addEventListener('pointerup', swallowClick, { capture: true, once: true });
  });

  const itemAt = ({ x, y }: Drag['at']) =>
    document.elementFromPoint(x, y)?.closest<HTMLElement>(`[data-sortable-list="${list}"]`);
  const findDrop = (
    { at, moved: taken = [] }: Drag,
    element: HTMLElement | null | undefined,
  ): ListMove | undefined => {
    const target = element?.dataset.sortableItem;
    if (!element || !target || taken.includes(target) || !canDrop(taken, target)) return undefined;
    const { top, left, width, height } = element.getBoundingClientRect();
    const isBehind = isRow ? at.x > left + width / 2 : at.y > top + height / 2;
    return { target, placement: isBehind ? 'after' : 'before' };
  };
  const look = useEffectEvent(() => {
    const running = drag.current;
    if (!running) return;
    if (chip.current) {
      chip.current.style.transform = `translate(${running.at.x}px, ${running.at.y}px)`;
    }
    const item = itemAt(running.at);
    if (item && !running.scroller?.contains(item)) running.scroller = scrollerOf(item, isRow);
    const next = findDrop(running, item);
    const last = running.drop;
    if (last?.target === next?.target && last?.placement === next?.placement) return;
    running.drop = next;
    setDrop(next);
  });

  const scrollAtEnds = () => {
    const running = drag.current;
    if (!running) return;
    const step = running.scroller ? scrollStep(running.scroller, running.at, isRow) : 0;
    if (running.scroller && step !== 0) {
      running.scroller[isRow ? 'scrollLeft' : 'scrollTop'] += step;
      look();
    }
    running.frame = requestAnimationFrame(scrollAtEnds);
  };

  const move = useEffectEvent((event: PointerEvent) => {
    const running = drag.current;
    if (running?.pointerId !== event.pointerId) return;
    running.at = { x: event.clientX, y: event.clientY };
    if (!running.moved) {
      const far = Math.hypot(running.at.x - running.start.x, running.at.y - running.start.y);
      if (far <= THRESHOLD) return;
      running.moved = takenWith(running.id);
      pressed.current = undefined;
      setMoved(running.moved);
      running.frame = requestAnimationFrame(scrollAtEnds);
    }
    event.preventDefault();
    look();
  });

  const lift = useEffectEvent((event: PointerEvent) => {
    const running = drag.current;
    if (running?.pointerId !== event.pointerId) return;
    end();
    if (!running.moved) return;
    event.preventDefault();
    swallowClick();
    if (running.drop) onMove(running.moved, running.drop);
  });

  const cancel = useEffectEvent(end);
  useEffect(() => () => cancel(), []);

  const isDragging = moved !== undefined;
  useEffect(() => {
    if (!isDragging) return;
    look();
    const root = document.documentElement;
    root.dataset.reordering = 'true';
    return () => {
      delete root.dataset.reordering;
    };
  }, [isDragging]);

  const start = (event: ReactPointerEvent, id: string) => {
    if (disabled || drag.current || event.button !== 0 || event.pointerType === 'touch') return;
    const handle = event.currentTarget;
    const forget = () => {
      if (pressed.current === handle) pressed.current = undefined;
    };
    pressed.current = handle;
    handle.addEventListener('blur', forget, { once: true });
    const at = { x: event.clientX, y: event.clientY };
    const listeners = new AbortController();
    const options = { capture: true, signal: listeners.signal };
    window.addEventListener('pointermove', (later) => move(later), options);
    window.addEventListener('pointerup', (later) => lift(later), options);
    const cancelOwn = ({ pointerId }: PointerEvent) => pointerId === event.pointerId && cancel();
    window.addEventListener('pointercancel', cancelOwn, options);
    window.addEventListener('blur', () => cancel(), { signal: listeners.signal });
    drag.current = {
      pointerId: event.pointerId,
      id,
      start: at,
      at,
      frame: 0,
      release() {
        listeners.abort();
        cancelAnimationFrame(this.frame);
      },
    };
  };

  const moveByKey = (event: KeyboardEvent, id: string) => {
    const isArrow = event.key === 'ArrowUp' || event.key === 'ArrowDown';
    if (disabled || drag.current || !isArrow || event.target !== event.currentTarget) return;
    // A handle that was pressed with the pointer keeps the arrow keys for moving the focus.
    if (event.currentTarget === pressed.current) return;
    const taken = takenWith(id);
    const to = neighbourTarget(items, taken, event.key === 'ArrowUp' ? 'up' : 'down');
    if (!to) return;
    event.preventDefault();
    event.stopPropagation();
    if (canDrop(taken, to.target)) onMove(taken, to);
  };

  return {
    /** The ids that are being dragged. */
    moved,
    /** The item beside which they would go. */
    dropTarget: drop?.target,
    classNameOf: (id: string) =>
      joinClassNames(
        'sortable-item',
        isRow && 'in-row',
        moved?.includes(id) && 'is-dragging',
        drop?.target === id && `is-drop-${drop.placement}`,
      ),
    itemProps: (id: string) => ({ 'data-sortable-list': list, 'data-sortable-item': id }),
    handleProps: (id: string) => ({
      'aria-grabbed': moved?.includes(id) || undefined,
      onPointerDown: (event: ReactPointerEvent) => start(event, id),
      onKeyDown: (event: KeyboardEvent) => moveByKey(event, id),
      // The browser's own dragging would take the pointer away.
      onDragStart: (event: { preventDefault(): void }) => event.preventDefault(),
    }),
    chip:
      moved &&
      portalToBody(
        <div ref={chip} className="sortable-chip" aria-hidden="true">
          {options.chip(moved)}
        </div>,
      ),
  };
}

/** The pointer was lifted where something can be pressed: that was no press. */
function swallowClick() {
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener('click', swallow, { capture: true, once: true });
  setTimeout(() => window.removeEventListener('click', swallow, { capture: true }));
}

/** The nearer to an end the pointer is, or the further beyond it, the larger. */
function scrollStep(scroller: Element, { x, y }: Drag['at'], isRow: boolean): number {
  const { left, right, top, bottom } = scroller.getBoundingClientRect();
  const [start, end, at] = isRow ? [left, right, x] : [top, bottom, y];
  const depth = Math.max(0, at - end + SCROLL_ZONE) - Math.max(0, start + SCROLL_ZONE - at);
  return Math.max(-1, Math.min(depth / SCROLL_ZONE, 1)) * SCROLL_STEP;
}

function scrollerOf(element: Element, isRow: boolean): Element | undefined {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(parent);
    const isLarger = isRow
      ? parent.scrollWidth > parent.clientWidth
      : parent.scrollHeight > parent.clientHeight;
    if (/auto|scroll/.test(isRow ? overflowX : overflowY) && isLarger) return parent;
  }
  return undefined;
}
