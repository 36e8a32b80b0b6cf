import './resize-handle.css';
import {
  type ComponentProps,
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import { useEscape } from './overlays.tsx';

type SeparatorProps = Omit<ComponentProps<'div'>, 'onChange'>;

export interface ResizeHandleProps extends SeparatorProps {
  /** The size of the pane that it belongs to, and its bounds, in pixels. */
  value: number;
  min: number;
  max: number;
  /** The edge of the pane on which it stands; dragging away from the pane makes it larger. */
  edge: 'left' | 'right' | 'top' | 'bottom';
  /** How much the size grows with each pixel of the pointer: 2 where the pane grows at both edges. */
  growth?: number;
  /** The size that Home gives, and a double click; else Home gives the least. */
  usual?: number;
  /** The accessible name, and the size in words. */
  label: string;
  valueText: string;
  /** Shows a size while the handle is dragged, at most once a frame. */
  onChange(value: number): void;
  /** The size to keep. */
  onCommit(value: number): void;
  /** The handle is no longer dragged, whatever came of it. */
  onEnd?(): void;
  /** An attribute that the document's root carries while the handle is dragged. */
  rootAttribute?: `data-${string}`;
  /** Dragging to a size below `collapseBelow` ends in this. */
  collapseBelow?: number;
  onCollapse?(): void;
}

interface Drag {
  pointerId: number;
  from: number;
  start: number;
  current: number;
  frame: number;
}

const KEY_STEP = 16;
const LARGE_KEY_STEP = 32;

/** The handle between two panes. Escape gives back the size from before the drag. */
export function ResizeHandle(props: ResizeHandleProps) {
  const { value, min, max, edge, label, valueText, className, ...rest } = props;
  const {
    growth = 1,
    usual,
    onChange,
    onCommit,
    onEnd,
    collapseBelow = 0,
    onCollapse,
    rootAttribute,
    ...others
  } = rest;
  const isColumn = edge === 'left' || edge === 'right';
  const direction = edge === 'left' || edge === 'top' ? -1 : 1;
  const clamp = (size: number) => Math.round(Math.max(min, Math.min(size, max)));

  const drag = useRef<Drag>(undefined);
  const [isDragging, setDragging] = useState(false);
  const positionOf = (event: PointerEvent) => (isColumn ? event.clientX : event.clientY);

  /** Hands the drag over to the code that ends it; nothing when it has ended already. */
  const end = () => {
    const ended = drag.current;
    if (!ended) return undefined;
    cancelAnimationFrame(ended.frame);
    drag.current = undefined;
    setDragging(false);
    onEnd?.();
    return ended;
  };
  const cancel = () => {
    if (drag.current) onChange(drag.current.start);
    end();
  };
  useEscape(isDragging, cancel);
  useEffect(() => {
    if (!isDragging || !rootAttribute) return;
    const root = document.documentElement;
    root.setAttribute(rootAttribute, 'true');
    return () => root.removeAttribute(rootAttribute);
  }, [isDragging, rootAttribute]);
  const cancelWithPane = useEffectEvent(cancel);
  useEffect(() => () => cancelWithPane(), []);

  const start = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0 || drag.current) return;
    event.preventDefault();
    event.stopPropagation();
    event.currentTarget.focus({ preventScroll: true });
    event.currentTarget.setPointerCapture(event.pointerId);
    const { pointerId } = event;
    drag.current = { pointerId, from: positionOf(event), start: value, current: value, frame: 0 };
    setDragging(true);
  };
  const move = (event: PointerEvent) => {
    const running = drag.current;
    if (running?.pointerId !== event.pointerId) return;
    const size = running.start + direction * growth * (positionOf(event) - running.from);
    if (onCollapse && size < collapseBelow) {
      end();
      onCollapse();
      return;
    }
    running.current = clamp(size);
    cancelAnimationFrame(running.frame);
    running.frame = requestAnimationFrame(() => onChange(running.current));
  };
  const drop = () => {
    const dropped = end();
    if (dropped && dropped.current !== dropped.start) onCommit(dropped.current);
  };

  const moveByKey = (event: KeyboardEvent) => {
    const [less, more] = isColumn ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    const step = direction * (event.shiftKey ? LARGE_KEY_STEP : KEY_STEP);
    const sizes = {
      [less]: clamp(value - step),
      [more]: clamp(value + step),
      Home: clamp(usual ?? min),
      End: max,
    };
    const next = sizes[event.key];
    if (next === undefined) return;
    event.preventDefault();
    if (next !== value) onCommit(next);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a separator that moves is no rule
    <div
      role="separator"
      tabIndex={0}
      onDoubleClick={() => usual !== undefined && onCommit(clamp(usual))}
      {...others}
      aria-orientation={isColumn ? 'vertical' : 'horizontal'}
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={value}
      aria-valuetext={valueText}
      className={joinClassNames(
        'resize-handle no-drag',
        `at-${edge}`,
        isDragging && 'is-resizing',
        className,
      )}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={drop}
      onPointerCancel={cancel}
      onLostPointerCapture={cancel}
      onKeyDown={moveByKey}
    />
  );
}
