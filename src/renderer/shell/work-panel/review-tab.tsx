import './review-tab.css';
import { type ReactNode, useMemo, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useTranslator } from '#renderer/foundation';
import { CrashBoundary, useNearWindow } from '#renderer/kit';
import { summarizeWorkspaceChanges, useAppStore, workspaceChangesOf } from '#renderer/store';
import { FileDiffCard, ReviewChangeCard } from '#renderer/transcript';
import type { FileDiff } from '#shared/ipc';
import { useEarlierChanges } from './use-earlier-changes.ts';
import { useWorkTree } from './use-work-tree.ts';
import { WorkTabEmptyState } from './work-tab-empty-state.tsx';

const GROUP_SIZE = 40;
const ROW_HEIGHT = 32;

interface GroupProps {
  size: number;
  isFirst: boolean;
  children(): ReactNode;
}

/**
 * Some changes, drawn once they come near. Thousands at once would hold up the page, and each by
 * itself would cost something in every frame.
 */
function Group({ size, isFirst, children }: GroupProps) {
  const element = useRef<HTMLDivElement>(null);
  const [isDrawn, setDrawn] = useState(isFirst);
  const isNear = useNearWindow(element, isDrawn);
  // A group stays drawn once it was near, so that opened changes stay open.
  if (isNear && !isDrawn) setDrawn(true);
  const height = size * ROW_HEIGHT;
  return (
    <div
      ref={element}
      style={isDrawn ? { containIntrinsicHeight: `auto ${height}px` } : { height }}
    >
      {isDrawn && children()}
    </div>
  );
}

interface ChangeListProps<Item> {
  /** Says how many there are. */
  title: string;
  /** The start of the time that these changes belong to: a file may be in several lists. */
  since?: string;
  /** The changed lines; nothing while not all of them are counted. */
  counts: { additions: number; deletions: number } | undefined;
  items: readonly Item[];
  /** How many of them come from before, and may be joined by others still. */
  earlierCount?: number;
  keyOf(item: Item): string;
  draw(item: Item): ReactNode;
}

/**
 * The groups are counted from where the earlier changes end: so a change stays in its group while
 * others come on both sides.
 */
function ChangeList<Item>(props: ChangeListProps<Item>) {
  const { title, since, counts, items, earlierCount = 0, keyOf, draw } = props;
  const groups = new Map<number, Item[]>();
  for (const [index, item] of items.entries()) {
    const number = Math.floor((index - earlierCount) / GROUP_SIZE);
    const group = groups.get(number);
    if (group) group.push(item);
    else groups.set(number, [item]);
  }
  if (items.length === 0) return null;
  return (
    <>
      <p className="review-tab-summary">
        {title}
        {counts && (
          <span className="diff-counts tabular">
            <ins>+{counts.additions}</ins>
            <del>−{counts.deletions}</del>
          </span>
        )}
        {since && (
          <span className="review-tab-since truncate" title={since}>
            {since}
          </span>
        )}
      </p>
      {[...groups].map(([number, group], index) => (
        <Group key={number} size={group.length} isFirst={index === 0}>
          {() => group.map((item) => <CrashBoundary key={keyOf(item)}>{draw(item)}</CrashBoundary>)}
        </Group>
      ))}
    </>
  );
}

/** A change whose lines are known. With many new files, some come by name alone. */
const isCounted = ({ lacksLines, additions, deletions }: FileDiff) =>
  !lacksLines || additions + deletions > 0;

function sumOf(files: readonly FileDiff[]): ChangeListProps<FileDiff>['counts'] {
  if (!files.every(isCounted)) return undefined;
  const sum = (which: 'additions' | 'deletions') =>
    files.reduce((count, file) => count + file[which], 0);
  return { additions: sum('additions'), deletions: sum('deletions') };
}

/**
 * Lists the agent's changes to the session's files, in their order; then everything that differs
 * from the last commit, whoever changed it.
 */
export function ReviewTab() {
  const { t } = useTranslator();
  // Ended calls stay the same objects while others, and texts, are still growing.
  const calls = useAppStore(
    useShallow((state) => state.messages.filter(({ toolStatus }) => toolStatus === 'success')),
  );
  const { earlier, markRolledBack } = useEarlierChanges();
  const [changes, earlierCount] = useMemo(() => {
    const known = new Set(calls.map(({ id }) => id));
    const before = workspaceChangesOf(earlier.filter(({ id }) => !known.has(id)));
    return [[...before, ...workspaceChangesOf(calls)], before.length];
  }, [earlier, calls]);
  const { changeCount, rolledBackCount, ...counts } = summarizeWorkspaceChanges(changes);
  const workTree = useWorkTree(rolledBackCount);
  const { files = [], truncated = false } = workTree ?? {};
  if (changeCount + files.length === 0) {
    return <WorkTabEmptyState title={t('panel.review.noChanges')} isLate={!workTree} />;
  }
  return (
    <div className="review-tab-changes" data-scroll-owner="">
      <ChangeList
        title={t('panel.review.changes', { count: changeCount })}
        counts={counts}
        items={changes}
        earlierCount={earlierCount}
        keyOf={({ change }) => change.snapshotId}
        draw={({ message }) => <ReviewChangeCard message={message} onRolledBack={markRolledBack} />}
      />
      <ChangeList
        title={t(truncated ? 'panel.review.moreFilesChanged' : 'panel.review.filesChanged', {
          count: files.length,
        })}
        since={t('panel.review.sinceCommit')}
        counts={sumOf(files)}
        items={files}
        keyOf={({ path }) => path}
        draw={(file) => <FileDiffCard file={file} />}
      />
      {truncated && <p className="review-tab-rest">…</p>}
    </div>
  );
}
