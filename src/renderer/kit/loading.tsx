import './loading.css';
import type { CSSProperties } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames } from './elements.ts';
import { scaledLength } from './icons.tsx';

/** Something is under way. With a label it is read aloud; else what it stands beside says it. */
export function Spinner({ size = 16, label }: { size?: number; label?: string }) {
  const length = scaledLength(size);
  return (
    <span
      className="spinner"
      style={{ width: length, height: length }}
      {...(label ? { role: 'status', 'aria-label': label } : { 'aria-hidden': true })}
    />
  );
}

export interface ProgressBarProps {
  /** From 0 to 1; nothing while all that is known is that it has begun. */
  value?: number;
  /** The value in words, where they say more than percents. */
  valueText?: string | undefined;
  label: string;
}

/** How far something is. */
export function ProgressBar({ value, valueText, label }: ProgressBarProps) {
  const isKnown = value !== undefined;
  const share = Math.min(1, Math.max(0, value ?? 0));
  return (
    <div
      role="progressbar"
      className={joinClassNames('progress-bar', !isKnown && 'is-indeterminate')}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={isKnown ? Math.round(share * 100) : undefined}
      aria-valuetext={valueText}
    >
      <span style={isKnown ? { transform: `scaleX(${share})` } : undefined} />
    </div>
  );
}

export interface SkeletonProps {
  lines?: number;
  className?: string;
  /** Tells those who can't see it that something is on its way. */
  label?: string;
}

/** The shape of text that is still to come. It shows only when the wait can be noticed. */
export function Skeleton({ lines = 1, className, label }: SkeletonProps) {
  const meaning = label ? { role: 'status', 'aria-label': label } : { 'aria-hidden': true };
  return (
    <div className={joinClassNames('skeleton', className)} {...meaning}>
      {Array.from({ length: lines }, (_, line) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines are all the same
        <span key={line} style={{ '--line': line } as CSSProperties} />
      ))}
    </div>
  );
}

/** Stands in for a page that is loaded the first time it is shown. */
export function RoutePending() {
  const { t } = useTranslator();
  return (
    <div className="route-pending" role="status" aria-label={t('app.loadingView')}>
      <span className="route-pending-indicator" aria-hidden="true" />
    </div>
  );
}
