import './hover-card.css';
import {
  type FocusEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import { useFloating } from './floating.ts';
import type { Size } from './geometry.ts';
import { portalToBody } from './overlays.tsx';
import { POPUP_ANCHOR_GAP, POPUP_VIEWPORT_MARGIN } from './popup-position.ts';

const SHOW_DELAY_MS = 500;
const HIDE_DELAY_MS = 160;

/** The subject of a card; `target` is the element at which it opens. */
export interface HoverRequest {
  target: Element;
  /** Holds rows that can be pressed: the card stands beside all of it, level with its target. */
  area?: Element | null;
}

/**
 * When the card of a list shows. Its rows call `show` on pointer enter and focus, and `scheduleHide`
 * on leave and blur. The card itself can be pointed at: that is enough time to get there. A row that
 * moves under a resting pointer shows none until the pointer moves.
 */
export function useHoverCard<Request extends HoverRequest>() {
  const [card, setCard] = useState<Request>();
  const wanted = useRef<Request>(undefined);
  /** Has come under a pointer that rests: nobody has pointed at it. */
  const passing = useRef<Request>(undefined);
  const pointer = useRef({ x: -1, y: -1 });
  const showing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);

  const close = () => {
    clearTimeout(showing.current);
    clearTimeout(hiding.current);
    wanted.current = undefined;
    setCard(undefined);
  };
  const hide = () => {
    passing.current = undefined;
    close();
  };
  const show = (request: Request, event: PointerEvent | FocusEvent) => {
    const { x, y } = pointer.current;
    if ('clientX' in event && event.clientX === x && event.clientY === y) {
      passing.current = request;
    } else open(request);
  };
  const open = (request: Request) => {
    if (wanted.current?.target === request.target) return clearTimeout(hiding.current);
    close();
    wanted.current = request;
    showing.current = setTimeout(() => {
      // No card opens during a drag: it would cover the rows between which something is dropped.
      const isDragging = 'reordering' in document.documentElement.dataset;
      if (request.target.isConnected && !document.hidden && !isDragging) setCard(request);
    }, SHOW_DELAY_MS);
  };
  const scheduleHide = () => {
    passing.current = undefined;
    clearTimeout(hiding.current);
    hiding.current = setTimeout(close, HIDE_DELAY_MS);
  };

  const hideNow = useEffectEvent(hide);
  const followPointer = useEffectEvent(({ clientX: x, clientY: y }: MouseEvent) => {
    if (x === pointer.current.x && y === pointer.current.y) return;
    pointer.current = { x, y };
    if (passing.current) open(passing.current);
    passing.current = undefined;
  });
  useEffect(() => {
    const follow = (event: MouseEvent) => followPointer(event);
    const leave = () => hideNow();
    // Elsewhere a reply may scroll while it is being written.
    const leaveWithRow = ({ target }: Event) => {
      if (wanted.current && (target as Node).contains(wanted.current.target)) hideNow();
    };
    // Rows may move under a pointer that rests while its owner types.
    const leaveByKey = ({ key, target }: KeyboardEvent) => {
      const isTyping = target instanceof HTMLElement && target.isContentEditable;
      if (key === 'Escape' || isTyping) hideNow();
    };
    window.addEventListener('scroll', leaveWithRow, { capture: true, passive: true });
    window.addEventListener('resize', leave);
    window.addEventListener('pointerdown', leave);
    window.addEventListener('pointermove', follow, { capture: true, passive: true });
    window.addEventListener('keydown', leaveByKey);
    document.addEventListener('visibilitychange', leave);
    return () => {
      hideNow();
      window.removeEventListener('scroll', leaveWithRow, { capture: true });
      window.removeEventListener('resize', leave);
      window.removeEventListener('pointerdown', leave);
      window.removeEventListener('pointermove', follow, { capture: true });
      window.removeEventListener('keydown', leaveByKey);
      document.removeEventListener('visibilitychange', leave);
    };
  }, []);
  useEffect(() => {
    if (card && !card.target.isConnected) hideNow();
  });

  return {
    card,
    show,
    hide,
    scheduleHide,
    keepVisible: () => clearTimeout(hiding.current),
  };
}

/** The distance from the top of a card to that of its first line. */
const FIRST_LINE = 11;

/**
 * Beside the area that it may not cover. Without one, or without room there: below its target, else
 * above it, else beside it. Always within the window.
 */
export function placeHoverCard(
  target: Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>,
  card: Size,
  viewport: Size,
  area?: Pick<DOMRect, 'right'>,
): { left: number; top: number } {
  const margin = POPUP_VIEWPORT_MARGIN;
  const lastLeft = Math.max(margin, viewport.width - card.width - margin);
  const lastTop = Math.max(margin, viewport.height - card.height - margin);
  const behindArea = area ? area.right + POPUP_ANCHOR_GAP : Number.POSITIVE_INFINITY;
  if (behindArea <= lastLeft) {
    return { left: behindArea, top: Math.max(margin, Math.min(target.top - FIRST_LINE, lastTop)) };
  }
  const left = Math.max(margin, Math.min(target.left, lastLeft));
  const below = target.bottom + POPUP_ANCHOR_GAP;
  const above = target.top - POPUP_ANCHOR_GAP - card.height;
  if (below + card.height <= viewport.height - margin) return { left, top: below };
  if (above >= margin) return { left, top: above };
  const beside = target.right + POPUP_ANCHOR_GAP;
  return {
    left: beside <= lastLeft ? beside : left,
    top: Math.max(margin, Math.min(target.top, lastTop)),
  };
}

export interface HoverCardProps extends HoverRequest {
  /** The accessible name. */
  label: string;
  keepVisible(): void;
  scheduleHide(): void;
  children: ReactNode;
  id?: string;
  className?: string;
}

/**
 * The card of `useHoverCard`. Give it its subject's key, so that another subject gets a fresh card.
 */
export function HoverCard(props: HoverCardProps) {
  return portalToBody(<OpenHoverCard {...props} />);
}

function OpenHoverCard(props: HoverCardProps) {
  const { target, area, label, keepVisible, scheduleHide, children, className, ...attributes } =
    props;
  const card = useRef<HTMLDivElement>(null);
  const position = useHoverPosition(card, { target, area });
  useFloating(card);
  return (
    <div
      {...attributes}
      ref={card}
      role="dialog"
      aria-label={label}
      className={joinClassNames('hover-card', position && 'is-open', className)}
      style={position}
      onPointerEnter={keepVisible}
      onPointerLeave={scheduleHide}
      onFocus={keepVisible}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) scheduleHide();
      }}
      onPointerDown={(event) => event.nativeEvent.stopPropagation()}
    >
      {children}
    </div>
  );
}

function useHoverPosition(card: RefObject<HTMLElement | null>, { target, area }: HoverRequest) {
  const [position, setPosition] = useState<{ left: number; top: number }>();
  useLayoutEffect(() => {
    const element = card.current;
    if (!element) return;
    const place = () => {
      if (!target.isConnected) return;
      const size = { width: element.offsetWidth, height: element.offsetHeight };
      const viewport = { width: window.innerWidth, height: window.innerHeight };
      const kept = area?.getBoundingClientRect();
      setPosition(placeHoverCard(target.getBoundingClientRect(), size, viewport, kept));
    };
    place();
    const sizes = new ResizeObserver(place);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [card, target, area]);
  return position;
}
