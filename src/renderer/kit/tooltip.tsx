import './tooltip.css';
import {
  type ReactNode,
  type RefCallback,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import { useFloating } from './floating.ts';
import { portalBeside } from './overlays.tsx';
import { leaveSlot, showInSlot, watchPage, whenPointerMoves } from './tooltip-slot.ts';

const SHOW_DELAY_MS = 300;
const HIDE_DELAY_MS = 100;
const WATCH_ANCHOR_MS = 200;
/** Between the bubble and its anchor, and between the bubble and the edges of the window. */
const DISTANCE = 8;

/** The place of a bubble: centred above `top`, or below `bottom`. */
interface TooltipPosition {
  anchor: Element;
  left: number;
  top: number;
  bottom: number;
}

interface TooltipState {
  anchorRef: RefCallback<Element>;
  open: boolean;
  position: TooltipPosition | undefined;
  onPointerEnter(): void;
  onPointerLeave(): void;
  onFocus(): void;
  onBlur(): void;
  /** Takes the tooltip away until the pointer comes anew. */
  dismiss(): void;
  /** Shows it at once, until its control loses the focus. */
  reveal(): void;
}

function positionAt(anchor: Element): TooltipPosition {
  const { left, width, top, bottom } = anchor.getBoundingClientRect();
  return { anchor, left: left + width / 2, top: top - DISTANCE, bottom: bottom + DISTANCE };
}

/** The tooltip of one control: when it is open, and where. */
export function useTooltip(
  label: string,
  disabled = false,
  delayMs = SHOW_DELAY_MS,
  showWhenDisabled = false,
  hideDelayMs = HIDE_DELAY_MS,
): TooltipState {
  const anchor = useRef<Element | null>(null);
  const [owner] = useState(() => ({ open: false, hovered: false, stopWaiting() {} }));
  const [hovered, setHovered] = useState(false);
  const [visits, setVisits] = useState(0);
  const [focused, setFocused] = useState(false);
  const [dismissed, setDismissed] = useState(false);
  const [position, setPosition] = useState<TooltipPosition>();
  const open = position !== undefined;

  const hide = useCallback(() => {
    leaveSlot(owner);
    owner.open = false;
    setPosition(undefined);
  }, [owner]);
  const show = useCallback(() => {
    const element = anchor.current;
    if (!element?.isConnected) return;
    showInSlot({ owner, anchor: element, byPointer: owner.hovered, hide });
    owner.open = true;
    setPosition(positionAt(element));
  }, [owner, hide]);

  const isWanted =
    label !== '' && (hovered || focused) && !dismissed && (!disabled || showWhenDisabled);

  // A tooltip that was taken away while its control has the focus comes back with the pointer.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit of the pointer asks anew
  useEffect(() => {
    if (isWanted === owner.open) return;
    const delay = isWanted ? delayMs : hideDelayMs;
    const timer = setTimeout(isWanted ? show : hide, Math.max(0, delay));
    return () => clearTimeout(timer);
  }, [isWanted, visits, delayMs, hideDelayMs, owner, show, hide]);

  useEffect(() => {
    watchPage();
    return () => {
      owner.stopWaiting();
      leaveSlot(owner);
    };
  }, [owner]);

  useEffect(() => {
    if (!disabled) return;
    setHovered(false);
    setFocused(false);
    hide();
  }, [disabled, hide]);

  useEffect(() => {
    if (!open) return;
    const leaveWithAnchor = () => {
      if (!anchor.current?.isConnected) hide();
    };
    // One that was hidden since stays so.
    const follow = () => setPosition((shown) => shown && positionAt(shown.anchor));
    const timer = setInterval(leaveWithAnchor, WATCH_ANCHOR_MS);
    window.addEventListener('resize', follow);
    window.addEventListener('scroll', follow, { capture: true, passive: true });
    return () => {
      clearInterval(timer);
      window.removeEventListener('resize', follow);
      window.removeEventListener('scroll', follow, { capture: true });
    };
  }, [open, hide]);

  const hover = (isHovered: boolean) => {
    owner.hovered = isHovered;
    setHovered(isHovered);
  };
  const visit = () => {
    setDismissed(false);
    setVisits((count) => count + 1);
    hover(true);
  };
  return {
    anchorRef: useCallback((element: Element | null) => {
      anchor.current = element;
    }, []),
    open,
    position,
    onPointerEnter: () => {
      owner.stopWaiting = whenPointerMoves(visit);
    },
    onPointerLeave: () => {
      owner.stopWaiting();
      hover(false);
    },
    // Focus from a press opens no tooltip; focus from the keyboard does.
    onFocus: () => setFocused(anchor.current?.matches(':focus-visible') ?? false),
    onBlur: () => setFocused(false),
    dismiss: () => {
      setDismissed(true);
      hide();
    },
    reveal: () => {
      setDismissed(false);
      setFocused(true);
      show();
    },
  };
}

export function TooltipBubble(props: {
  label: string;
  position: TooltipPosition;
  className?: string | undefined;
}) {
  const { label, position, className } = props;
  const bubble = useRef<HTMLSpanElement>(null);
  useFloating(bubble);
  // Measured after every change that may move it, and placed before it is painted.
  // biome-ignore lint/correctness/useExhaustiveDependencies: label and class change the size
  useLayoutEffect(() => {
    const element = bubble.current;
    if (!element) return;
    const { offsetWidth: width, offsetHeight: height } = element;
    const least = width / 2 + DISTANCE;
    const center = Math.max(least, Math.min(position.left, window.innerWidth - least));
    const isBelow = position.top - height < DISTANCE;
    element.style.left = `${Math.round(center - width / 2)}px`;
    element.style.top = `${Math.round(isBelow ? position.bottom : position.top - height)}px`;
  }, [label, className, position]);
  return portalBeside(
    position.anchor,
    <span ref={bubble} role="tooltip" className={joinClassNames('ui-tooltip', className)}>
      {label}
    </span>,
  );
}

/** Any content with a tooltip. It can be reached with the keyboard. */
export function Tooltip(props: {
  label: string;
  children: ReactNode;
  className?: string;
  disabled?: boolean;
  delayMs?: number;
  hideDelayMs?: number;
  tooltipClassName?: string;
}) {
  const { label, disabled, delayMs, hideDelayMs } = props;
  const tooltip = useTooltip(label, disabled, delayMs, false, hideDelayMs);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it answers by its tooltip alone
    <span
      ref={tooltip.anchorRef}
      className={props.className}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the tooltip has to open for the keyboard too
      tabIndex={0}
      onPointerEnter={tooltip.onPointerEnter}
      onPointerLeave={tooltip.onPointerLeave}
      onFocus={tooltip.onFocus}
      onBlur={tooltip.onBlur}
    >
      {props.children}
      {tooltip.position && (
        <TooltipBubble
          label={label}
          position={tooltip.position}
          className={props.tooltipClassName}
        />
      )}
    </span>
  );
}
