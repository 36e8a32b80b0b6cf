import './review-tab.css';
import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useTranslator } from '#renderer/foundation';
import { CrashBoundary, EmptyState } from '#renderer/kit';
import { summarizeWorkspaceChanges, useAppStore, workspaceChangesOf } from '#renderer/store';
import { ReviewChangeCard } from '#renderer/transcript';

/** All that the agent has changed in the session's files, in the order in which it did. */
export function ReviewTab() {
  const { t } = useTranslator();
  // Ended calls stay the same objects while others, and texts, are still growing.
  const calls = useAppStore(
    useShallow((state) => state.messages.filter(({ toolStatus }) => toolStatus === 'success')),
  );
  const changes = useMemo(() => workspaceChangesOf(calls), [calls]);
  const { changeCount, additions, deletions } = summarizeWorkspaceChanges(changes);
  if (changeCount === 0) {
    return (
      <div className="work-panel-empty">
        <EmptyState title={t('panel.review.noChanges')} />
      </div>
    );
  }
  return (
    <>
      <p className="review-tab-summary">
        {t('panel.review.changes', { count: changeCount })}
        <span className="diff-counts tabular">
          <ins>+{additions}</ins>
          <del>−{deletions}</del>
        </span>
      </p>
      <div className="review-tab-changes" data-scroll-owner="">
        {changes.map(({ message, change }) => (
          <CrashBoundary key={change.snapshotId}>
            <ReviewChangeCard message={message} />
          </CrashBoundary>
        ))}
      </div>
    </>
  );
}
