import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import { moveFocusByKey } from './list-keys.ts';
import { portalToBody, useEscape } from './overlays.tsx';
import { clampPopupPosition, type Point } from './popup-position.ts';

export interface ContextMenuItem {
  id: string;
  label: string;
  icon?: ReactNode;
  disabled?: boolean;
  danger?: boolean;
  separatorBefore?: boolean;
  /** Gets the text that was selected when the menu opened. */
  onSelect(selection: string): void;
}

export interface ContextMenuState {
  /** The accessible name. */
  label?: string | undefined;
  items: readonly ContextMenuItem[];
  point: Point;
  selection: string;
}

/** How far inside its element a menu opens that was asked for with the keyboard. */
const KEYBOARD_INSET = 24;

function pointOf({ clientX, clientY, currentTarget }: MouseEvent): Point {
  if (clientX !== 0 || clientY !== 0) return { x: clientX, y: clientY };
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return {
    x: left + Math.min(KEYBOARD_INSET, width / 2),
    y: top + Math.min(KEYBOARD_INSET, height / 2),
  };
}

/** The text that is selected within an element. */
export function selectedTextIn(element: Element): string {
  const { activeElement } = document;
  if (activeElement instanceof HTMLTextAreaElement && element.contains(activeElement)) {
    const { value, selectionStart, selectionEnd } = activeElement;
    return value.slice(selectionStart, selectionEnd);
  }
  const selection = document.getSelection();
  const isWithin =
    selection !== null &&
    !selection.isCollapsed &&
    (element.contains(selection.anchorNode) || element.contains(selection.focusNode));
  return isWithin ? selection.toString() : '';
}

/**
 * The context menu of one place. `readSelection` stands in where the selected text is more than
 * what the page shows of it.
 */
export function useContextMenu(readSelection = selectedTextIn) {
  const [contextMenu, setContextMenu] = useState<ContextMenuState | null>(null);
  return {
    contextMenu,
    openContextMenu(event: MouseEvent, spec: Pick<ContextMenuState, 'label' | 'items'>) {
      if (spec.items.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      const selection = readSelection(event.currentTarget);
      setContextMenu({ ...spec, point: pointOf(event), selection });
    },
    closeContextMenu: () => setContextMenu(null),
  };
}

export interface ContextMenuProps {
  state: ContextMenuState | null;
  onClose(): void;
}

export function ContextMenu({ state, onClose }: ContextMenuProps) {
  return state && portalToBody(<OpenContextMenu state={state} onClose={onClose} />);
}

function OpenContextMenu({ state, onClose }: ContextMenuProps & { state: ContextMenuState }) {
  const menu = useRef<HTMLDivElement>(null);
  const position = useMenuPosition(menu, state.point);
  const isPlaced = position !== undefined;
  const close = useEffectEvent(onClose);

  useEscape(true, onClose);

  useEffect(() => {
    const focusedBefore = document.activeElement;
    return () => {
      if (focusedBefore instanceof HTMLElement && focusedBefore.isConnected) focusedBefore.focus();
    };
  }, []);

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
    const outside = ['pointerdown', 'contextmenu', 'scroll'];
    const always = ['resize', 'blur'];
    for (const type of outside) document.addEventListener(type, closeOutside, true);
    for (const type of always) window.addEventListener(type, closeAlways);
    return () => {
      for (const type of outside) document.removeEventListener(type, closeOutside, true);
      for (const type of always) window.removeEventListener(type, closeAlways);
    };
  }, []);

  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    if (moveFocusByKey(event) || event.key !== 'Tab') return;
    event.preventDefault();
    onClose();
  };

  return (
    <div
      ref={menu}
      role="menu"
      tabIndex={-1}
      aria-label={state.label}
      className={joinClassNames('context-menu', isPlaced && 'is-open')}
      style={position}
      onKeyDown={handleKey}
      onContextMenu={(event) => event.preventDefault()}
    >
      {state.items.map((item, index) => [
        item.separatorBefore && index > 0 && (
          <hr key={`${item.id}-separator`} className="context-menu-separator" />
        ),
        <button
          key={item.id}
          type="button"
          role="menuitem"
          tabIndex={-1}
          className={joinClassNames('context-menu-item', item.danger && 'danger')}
          data-context-menu-item={item.id}
          disabled={item.disabled}
          onClick={() => {
            onClose();
            item.onSelect(state.selection);
          }}
        >
          {item.icon && (
            <span className="context-menu-icon" aria-hidden="true">
              {item.icon}
            </span>
          )}
          <span className="context-menu-label">{item.label}</span>
        </button>,
      ])}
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
      setPosition((last) => (last?.left === next.left && last.top === next.top ? last : next));
    };
    place();
    const sizes = new ResizeObserver(place);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [menu, point]);
  return position;
}
