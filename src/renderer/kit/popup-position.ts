import { clamp, type Point, type Size } from './geometry.ts';

/** How far every popup keeps from the edges of the window, and a menu from its anchor. */
export const POPUP_VIEWPORT_MARGIN = 8;
export const POPUP_ANCHOR_GAP = 6;

/** The top left corner, pushed inside the window; a popup larger than the room keeps the margin. */
export function clampPopupPosition(
  point: Point,
  popup: Size,
  viewport: Size,
  margin = POPUP_VIEWPORT_MARGIN,
): { left: number; top: number } {
  return {
    left: Math.round(clamp(point.x, margin, viewport.width - popup.width - margin)),
    top: Math.round(clamp(point.y, margin, viewport.height - popup.height - margin)),
  };
}

export interface AnchoredPopup {
  anchor: Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom' | 'width'>;
  popup: Size;
  viewport: Size;
  /** Which edges of popup and anchor stand in line. */
  align: 'start' | 'end';
  /** The preferred side. The popup takes the other one if only that has room. */
  side: 'top' | 'bottom';
  matchAnchorWidth: boolean;
  /** The popup keeps between these, too. */
  sides?: Pick<DOMRect, 'left' | 'right'> | undefined;
}

export interface PopupPosition {
  left: number;
  top: number;
  width?: number;
}

/** The place of a popup beside its anchor; nothing when the anchor has left the window. */
export function anchoredPosition(request: AnchoredPopup): PopupPosition | undefined {
  const { anchor, popup, viewport, align, side, matchAnchorWidth, sides } = request;
  if (anchor.bottom <= 0 || anchor.top >= viewport.height) return undefined;
  const margin = POPUP_VIEWPORT_MARGIN;

  const width = matchAnchorWidth ? anchor.width : popup.width;
  const aligned = align === 'start' ? anchor.left : anchor.right - width;
  const leftmost = (sides?.left ?? 0) + margin;
  const rightmost = (sides?.right ?? viewport.width) - width - margin;
  const left = clamp(aligned, leftmost, Math.max(leftmost, rightmost));

  const lowest = Math.max(margin, viewport.height - popup.height - margin);
  const below = anchor.bottom + POPUP_ANCHOR_GAP;
  const above = anchor.top - popup.height - POPUP_ANCHOR_GAP;
  const [preferred, other] = side === 'bottom' ? [below, above] : [above, below];
  const fits = (top: number) => top >= margin && top <= lowest;
  const top = !fits(preferred) && fits(other) ? other : clamp(preferred, margin, lowest);

  return matchAnchorWidth ? { left, top, width } : { left, top };
}
