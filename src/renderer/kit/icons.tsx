import { type LucideIcon, type LucideProps, Square } from 'lucide-react';
import type { ComponentType, CSSProperties } from 'react';

export type IconProps = LucideProps;
export type Icon = ComponentType<IconProps>;

const DEFAULT_SIZE = 16;
const DEFAULT_STROKE = 1.75;

/** The length of an icon, which grows with the user's font scale. */
export function scaledLength(size: unknown): string {
  const text = typeof size === 'string' ? size.trim() : size;
  let length = `${DEFAULT_SIZE}px`;
  if (typeof text === 'number') length = `${text}px`;
  else if (typeof text === 'string' && text) length = /[a-z%]$/i.test(text) ? text : `${text}px`;
  return `calc(${length} * var(--font-scale))`;
}

/** An icon of the icon set as every screen shows it. */
export function scaledIcon(Picture: LucideIcon): Icon {
  return function ScaledIcon({ size, strokeWidth = DEFAULT_STROKE, style, ...props }: IconProps) {
    const length = scaledLength(size);
    const scaled: CSSProperties = { width: length, height: length, ...style };
    return <Picture size={DEFAULT_SIZE} strokeWidth={strokeWidth} {...props} style={scaled} />;
  };
}

const FilledSquare = scaledIcon(Square);

/** The sign of the stop button, and of steps that were stopped. */
export function StopIcon({ size, style }: Pick<IconProps, 'size' | 'style'>) {
  return <FilledSquare size={size} style={style} strokeWidth={0} fill="currentColor" />;
}
