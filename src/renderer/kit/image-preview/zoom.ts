import { clamp, type Size } from '../geometry.ts';

export interface Offset {
  x: number;
  y: number;
}

const MIN_ZOOM = 0.1;
const MAX_ZOOM = 8;
/** The least part of a picture, in pixels, that stays in view however far it is dragged. */
const REMAINDER = 32;

/** The whole picture, never larger than it is. */
export function fitScale(image: Size, viewport: Size): number {
  return Math.min(1, viewport.width / image.width, viewport.height / image.height);
}

/** Up to eight times, down to a tenth, or to where a huge picture fits. */
export function zoomRange(fit: number): { least: number; most: number } {
  return { least: Math.min(MIN_ZOOM, fit), most: MAX_ZOOM };
}

export function clampZoom(zoom: number, fit: number): number {
  const { least, most } = zoomRange(fit);
  return clamp(zoom, least, most);
}

/** Keeps a part of the drawn picture inside the viewport. */
export function clampOffset({ x, y }: Offset, drawn: Size, viewport: Size): Offset {
  const within = (value: number, size: number, room: number) => {
    const bound = Math.max(0, (room + size) / 2 - Math.min(REMAINDER, size / 2));
    return clamp(value, -bound, bound);
  };
  return {
    x: within(x, drawn.width, viewport.width),
    y: within(y, drawn.height, viewport.height),
  };
}

const LINE = 16;

/** How far a wheel was turned, in pixels. */
export function wheelPixels(
  { deltaX, deltaY, deltaMode }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'>,
  viewport: Size,
): Offset {
  const units = [
    [1, 1],
    [LINE, LINE],
    [viewport.width, viewport.height],
  ][deltaMode] ?? [1, 1];
  const [across = 1, down = 1] = units;
  return { x: deltaX * across, y: deltaY * down };
}
