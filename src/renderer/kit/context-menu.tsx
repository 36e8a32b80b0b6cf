/*
 * Keeps the state of one context menu and draws it at a point. A contextmenu event goes to
 * openContextMenu, which stores the items, the place and the text selected at that moment;
 * ContextMenu draws that state until it is set back to null. Each item's action is handed the
 * stored text, not the selection at the time of the press.
 */
import { type MouseEvent, type ReactNode, useState } from 'react';
import { selectionWithTexSource } from './copy-tex.ts';
import { joinClassNames } from './elements.ts';
import type { Point } from './geometry.ts';
import { PointMenu } from './point-menu.tsx';

export interface ContextMenuItem {
  id: string;
  label: string;
  icon?: ReactNode;
  disabled?: boolean;
  danger?: boolean;
  /**
   * Has no effect on the first item, which has nothing above it to be set apart from.
   */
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
  // Coordinates of 0, 0 are taken to mean the keyboard, so a press in the window's very corner is
  // placed like one too.
  if (clientX !== 0 || clientY !== 0) return { x: clientX, y: clientY };
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  // Half the size is the limit, which keeps the point inside small elements: at a left edge of
  // 100, a width of 200 gives x 124, and a width of 30 gives 115.
  return {
    x: left + Math.min(KEYBOARD_INSET, width / 2),
    y: top + Math.min(KEYBOARD_INSET, height / 2),
  };
}

/** The text that is selected within an element. */
export function selectedTextIn(element: Element): string {
  const { activeElement } = document;
  // Text selected in a textarea is not part of the document's selection, so it is cut from the
  // field's value. With a bare caret both offsets are equal and the result is empty.
  if (activeElement instanceof HTMLTextAreaElement && element.contains(activeElement)) {
    const { value, selectionStart, selectionEnd } = activeElement;
    return value.slice(selectionStart, selectionEnd);
  }
  const selection = document.getSelection();
  // One end inside the element is enough, and the whole selection is then returned, with what lies
  // outside too.
  const isWithin =
    selection !== null &&
    !selection.isCollapsed &&
    (element.contains(selection.anchorNode) || element.contains(selection.focusNode));
  return isWithin ? (selectionWithTexSource(selection) ?? selection.toString()) : '';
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
      // Without items the event is left alone, so an outer handler or the browser's own menu can
      // still answer it.
      if (spec.items.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      // Must be read during the event: React clears currentTarget afterwards, and the selection
      // may change while the menu is open.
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
  return state && <OpenContextMenu state={state} onClose={onClose} />;
}

function OpenContextMenu({ state, onClose }: ContextMenuProps & { state: ContextMenuState }) {
  return (
    <PointMenu point={state.point} label={state.label} onClose={onClose}>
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
            // The menu is closed first, so it goes away even if the action throws. The item and
            // the text come from this render and outlast the closing.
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
    </PointMenu>
  );
}
