import './review-tab.css';
import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useTranslator } from '#renderer/foundation';
import { CrashBoundary, EmptyState } from '#renderer/kit';
import {
  summarizeWorkspaceChanges,
  useAppStore,
  type WorkspaceChange,
  workspaceChangesOf,
} from '#renderer/store';
import { ReviewChangeCard } from '#renderer/transcript';
import { useEarlierChanges } from './use-earlier-changes.ts';

const GROUP_SIZE = 40;
const ROW_HEIGHT = 32;

/**
 * The changes in groups that are drawn together or not at all: thousands would each cost something
 * in every frame. Counted from where the earlier ones end, a change stays in its group while others
 * come on both sides.
 */
function groupsOf(changes: readonly WorkspaceChange[], earlierCount: number) {
  const groups = new Map<number, WorkspaceChange[]>();
  for (const [index, change] of changes.entries()) {
    const number = Math.floor((index - earlierCount) / GROUP_SIZE);
    const group = groups.get(number);
    if (group) group.push(change);
    else groups.set(number, [change]);
  }
  return [...groups];
}

/** All that the agent has changed in the session's files, in the order in which it did. */
export function ReviewTab() {
  const { t } = useTranslator();
  // Ended calls stay the same objects while others, and texts, are still growing.
  const calls = useAppStore(
    useShallow((state) => state.messages.filter(({ toolStatus }) => toolStatus === 'success')),
  );
  const { earlier, markRolledBack } = useEarlierChanges();
  const [changes, groups] = useMemo(() => {
    const known = new Set(calls.map(({ id }) => id));
    const before = workspaceChangesOf(earlier.filter(({ id }) => !known.has(id)));
    const all = [...before, ...workspaceChangesOf(calls)];
    return [all, groupsOf(all, before.length)];
  }, [earlier, calls]);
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
        {groups.map(([number, group]) => (
          <div
            key={number}
            style={{ containIntrinsicHeight: `auto ${group.length * ROW_HEIGHT}px` }}
          >
            {group.map(({ message, change }) => (
              <CrashBoundary key={change.snapshotId}>
                <ReviewChangeCard message={message} onRolledBack={markRolledBack} />
              </CrashBoundary>
            ))}
          </div>
        ))}
      </div>
    </>
  );
}
