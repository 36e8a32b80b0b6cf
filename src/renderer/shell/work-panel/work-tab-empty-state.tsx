import type { ReactNode } from 'react';
import { EmptyState, joinClassNames } from '#renderer/kit';

export interface WorkTabEmptyStateProps {
  title: string;
  body?: string;
  /** Something may still come: the text appears after a moment only. */
  isLate?: boolean;
  /** Ways on from here. */
  children?: ReactNode;
}

/** Stands in a tab that has nothing to show, and says why. */
export function WorkTabEmptyState({ title, body, isLate, children }: WorkTabEmptyStateProps) {
  return (
    <div className={joinClassNames('work-panel-empty', isLate && 'is-late')}>
      <EmptyState title={title} action={children}>
        {body}
      </EmptyState>
    </div>
  );
}
