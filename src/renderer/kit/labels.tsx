import './labels.css';
import type { ComponentProps, CSSProperties, ReactNode } from 'react';
import { joinClassNames } from './elements.ts';
import type { Icon } from './icons.tsx';
import { CloseIcon } from './named-icons.ts';

export interface BadgeProps {
  tone?: 'neutral' | 'success' | 'error' | 'warning';
  style?: CSSProperties;
  children: ReactNode;
}

export function Badge({ tone = 'neutral', style, children }: BadgeProps) {
  return (
    <span className={joinClassNames('badge', `badge-${tone}`)} style={style}>
      {children}
    </span>
  );
}

export interface ChipProps extends Omit<ComponentProps<'span'>, 'children'> {
  icon?: Icon;
  children: ReactNode;
  /** Makes the chip removable; the label names what is removed. */
  onRemove?: () => void;
  removeLabel?: string;
}

/** A thing that stands within text or a row of its like: a file, a filter, a fact of a result. */
export function Chip({ icon: Icon, children, onRemove, removeLabel, ...props }: ChipProps) {
  return (
    <span {...props} className={joinClassNames('chip', props.className)}>
      {Icon && <Icon size={14} />}
      <span className="truncate">{children}</span>
      {onRemove && (
        <button type="button" className="chip-remove" aria-label={removeLabel} onClick={onRemove}>
          <CloseIcon size={12} />
        </button>
      )}
    </span>
  );
}

/** The keys of a shortcut, each as its cap. */
export function KeyCaps({ keys }: { keys: readonly string[] }) {
  return (
    <span className="key-caps">
      {keys.map((key) => (
        <kbd key={key}>{key}</kbd>
      ))}
    </span>
  );
}
