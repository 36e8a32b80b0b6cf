import type { PluginViewSurface } from '#main/plugins';
import type { Rectangle } from '#platform';
import { record, stringOf } from '#shared/values';

/** The part of a plugin's view that it leaves to the browser's page. */
export interface Hole {
  pluginId: string;
  /** In pixels of the view's page. */
  inView: Rectangle;
  /** The view's size when that was measured, in pixels of the window. */
  measuredIn: { width: number; height: number };
}

/** Reads the hole from a plugin's message; nothing when it is no rectangle. */
export function asRect(value: unknown): Rectangle | undefined {
  const { x, y, width, height } = record(value) ?? {};
  const [left, top, wide, high] = [x, y, width, height].map((side) =>
    Number(stringOf(side, 'NaN')),
  );
  const rectangle = { x: left ?? 0, y: top ?? 0, width: wide ?? 0, height: high ?? 0 };
  return Object.values(rectangle).every(Number.isFinite) ? rectangle : undefined;
}

/**
 * The browser page's place in pixels of the window; nothing when there is no room. The hole never
 * reaches beyond the view. The view's page measures it a moment after its size has changed: until
 * then, the hole grows and shrinks with the view.
 */
export function clampGuestBounds(
  { bounds, zoom }: Pick<PluginViewSurface, 'bounds' | 'zoom'>,
  { inView, measuredIn }: Pick<Hole, 'inView' | 'measuredIn'>,
): Rectangle | undefined {
  const left = bounds.x + Math.max(0, inView.x * zoom);
  const top = bounds.y + Math.max(0, inView.y * zoom);
  const grownX = bounds.width - measuredIn.width;
  const grownY = bounds.height - measuredIn.height;
  const right = bounds.x + Math.min(bounds.width, (inView.x + inView.width) * zoom + grownX);
  const bottom = bounds.y + Math.min(bounds.height, (inView.y + inView.height) * zoom + grownY);
  const width = Math.floor(right - left);
  const height = Math.floor(bottom - top);
  if (width < 1 || height < 1) return undefined;
  return { x: Math.floor(left), y: Math.floor(top), width, height };
}
