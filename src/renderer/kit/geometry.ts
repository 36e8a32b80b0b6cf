export interface Size {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

/** The value, or the bound that it lies beyond. */
export const clamp = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(value, most));
