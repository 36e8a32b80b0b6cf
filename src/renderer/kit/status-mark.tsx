import './status-mark.css';
import type { ReactNode } from 'react';
import { joinClassNames } from './elements.ts';

export type Status =
  'running' | 'permission' | 'completed' | 'failed' | 'stopped' | 'unread' | 'selected';

/** The marks differ in shape, not only in colour. */
const SHAPES: Record<Status, ReactNode> = {
  running: (
    <>
      <path d="M8 2.25A5.75 5.75 0 1 1 2.25 8" />
      <circle cx="8" cy="8" r="2.25" className="filled" />
    </>
  ),
  permission: (
    <>
      <rect x="1.5" y="1.5" width="13" height="13" rx="3" className="filled" />
      <path d="M6.2 6.3a1.85 1.85 0 1 1 2.75 1.6c-.6.35-.95.65-.95 1.2M8 11.4v.05" />
    </>
  ),
  completed: <path d="m3.25 8.5 3 3 6.5-7" />,
  failed: (
    <path
      d="M7.2 1.9a.95.95 0 0 1 1.6 0l6 10.6a.95.95 0 0 1-.8 1.4H2a.95.95 0 0 1-.8-1.4ZM7.2 5.6v4h1.6v-4Zm0 5.1v1.5h1.6v-1.5Z"
      className="filled"
    />
  ),
  stopped: <rect x="4.25" y="4.25" width="7.5" height="7.5" rx="1.75" />,
  unread: <circle cx="8" cy="8" r="3" className="filled" />,
  selected: <circle cx="8" cy="8" r="2.75" />,
};

export interface StatusMarkProps {
  status: Status;
  /** The meaning of the mark, in words; empty where the text beside it says the same. */
  label: string;
  /** Whether the words stand beside the mark; else only screen readers get them. */
  showsLabel?: boolean;
  className?: string | undefined;
}

/** The state of a session, an agent or a step. It looks the same wherever it shows. */
export function StatusMark({ status, label, showsLabel, className }: StatusMarkProps) {
  const name =
    showsLabel || !label ? { 'aria-hidden': true } : { role: 'img', 'aria-label': label };
  const mark = (
    <span {...name} className={joinClassNames('status-mark', status, !showsLabel && className)}>
      <svg viewBox="0 0 16 16" aria-hidden="true">
        {SHAPES[status]}
      </svg>
    </span>
  );
  if (!showsLabel) return mark;
  return (
    <span className={joinClassNames('status-mark-named', className)}>
      {mark}
      {label}
    </span>
  );
}
