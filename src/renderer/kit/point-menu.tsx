/*
 * Shows a menu in a portal at a point of the window and tells its owner when it should go. The
 * menu is measured first; only with a position does it get `is-open` and, a frame later, the
 * focus. Escape, Tab, a press or wheel outside, a resize and the window's blur all end in
 * `onClose`. Nothing here hides the menu: the owner has to stop rendering it, and the unmounting
 * then fades it and gives the focus back.
 */
import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import { fadeAway } from './fade-away.ts';
import { useFloating } from './floating.ts';
import type { Point } from './geometry.ts';
import { moveFocusByKey } from './list-keys.ts';
import { portalToBody, useCloseForModal, useEscape, useOverlayPresence } from './overlays.tsx';
import { clampPopupPosition } from './popup-position.ts';
import { writeOn } from './typed-name.ts';

export interface PointMenuProps {
  /** The place of the menu's corner, unless the window ends before. */
  point: Point;
  /** The accessible name. */
  label?: string | undefined;
  onClose(): void;
  /** `MenuItem`s and their like. */
  children: ReactNode;
  className?: string;
}

/** A menu at a place in the window, driven by the arrow keys. It gives the focus back. */
export function PointMenu(props: PointMenuProps) {
  return portalToBody(<OpenPointMenu {...props} />);
}

function OpenPointMenu(props: PointMenuProps) {
  const { point, label, onClose, children, className, ...attributes } = props;
  const menu = useRef<HTMLDivElement>(null);
  const position = useMenuPosition(menu, point);
  const isPlaced = position !== undefined;
  // The listeners below are added once, yet through this they reach the `onClose` of the latest
  // render.
  const close = useEffectEvent(onClose);

  useOverlayPresence();
  useFloating(menu);
  useEscape(true, onClose);
  useCloseForModal(onClose);

  // A layout effect cleans up while the element is still in the page, a passive one after it has
  // gone. The element is kept from the start because the ref may be empty by then.
  useLayoutEffect(() => {
    const element = menu.current;
    return () => {
      if (element) fadeAway(element);
    };
  }, []);

  const focusedBefore = useRef<HTMLElement>(null);
  // Has to note the focused element before the effect below moves the focus into the menu.
  useEffect(() => {
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement) focusedBefore.current = activeElement;
    return () => {
      if (focusedBefore.current?.isConnected) focusedBefore.current.focus();
    };
  }, []);

  // Hangs on whether there is a position, not on which: a menu that is placed anew doesn't pull
  // the focus back to its first button.
  useEffect(() => {
    if (!isPlaced) return;
    const frame = requestAnimationFrame(() =>
      menu.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus(),
    );
    return () => cancelAnimationFrame(frame);
  }, [isPlaced]);

  useEffect(() => {
    const closeOutside = ({ target }: Event) => {
      if (!menu.current?.contains(target as Node)) close();
    };
    const closeAlways = () => close();
    // Scrolling alone closes no menu: a reply that is being written scrolls by itself.
    const outside = ['mousedown', 'contextmenu', 'wheel'];
    const always = ['resize', 'blur'];
    const options = { capture: true, passive: true };
    for (const type of outside) document.addEventListener(type, closeOutside, options);
    // Without capture, since the blur of an element in the page would otherwise pass here too, and
    // moving between items would close the menu.
    for (const type of always) window.addEventListener(type, closeAlways);
    return () => {
      for (const type of outside) document.removeEventListener(type, closeOutside, options);
      for (const type of always) window.removeEventListener(type, closeAlways);
    };
  }, []);

  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    const isTaken = moveFocusByKey(event);
    if (writeOn(event, focusedBefore.current)) onClose();
    if (isTaken || event.key !== 'Tab') return;
    // Keeps the browser from moving the focus on, so that it returns to where it was before the
    // menu.
    event.preventDefault();
    onClose();
  };

  return (
    <div
      {...attributes}
      ref={menu}
      role="menu"
      tabIndex={-1}
      aria-label={label}
      className={joinClassNames('context-menu', isPlaced && 'is-open', className)}
      style={position}
      onKeyDown={handleKey}
      onContextMenu={(event) => event.preventDefault()}
    >
      {children}
    </div>
  );
}

/** Under the pointer, pushed inside the window; again whenever the menu changes its size. */
function useMenuPosition(menu: React.RefObject<HTMLElement | null>, point: Point) {
  const [position, setPosition] = useState<{ left: number; top: number }>();
  useLayoutEffect(() => {
    const element = menu.current;
    if (!element) return;
    const place = () => {
      const size = { width: element.offsetWidth, height: element.offsetHeight };
      const viewport = { width: window.innerWidth, height: window.innerHeight };
      const next = clampPopupPosition(point, size, viewport);
      // Handing back the old object spares a render when a new size leaves the corner where it
      // was.
      setPosition((last) => (last?.left === next.left && last.top === next.top ? last : next));
    };
    place();
    const sizes = new ResizeObserver(place);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [menu, point]);
  return position;
}
