import './turn-changes.css';
import { useTranslator } from '#renderer/foundation';
import { EditIcon } from '#renderer/kit';
import { fixedWorkPanelTab, useAppStore, workspaceChangeOf } from '#renderer/store';
import type { WorkspaceChangeReview } from '#shared/host';
import type { ActivityItem } from '../projection/entries.ts';
import { FileLink } from './file-link.tsx';
import { FilePath } from './file-path.tsx';
import { DiffCounts } from './review-change.tsx';

/** The number of files that are named. The others are in the review. */
const MAX_NAMED = 4;

type ChangedFile = Pick<WorkspaceChangeReview, 'path' | 'status' | 'additions' | 'deletions'>;

/** The messages of a step, with those of the subagent that it has given a task to. */
const messagesOf = (item: ActivityItem) => [
  item.message,
  ...((item.kind === 'tool' && item.delegate?.items.map(({ message }) => message)) || []),
];

/** The files that the steps have changed, each with all of its changes. */
function changedFiles(items: readonly ActivityItem[]): ChangedFile[] {
  const files = new Map<string, ChangedFile>();
  for (const message of items.flatMap(messagesOf)) {
    const change = workspaceChangeOf(message);
    if (!change || change.state === 'rolledBack') continue;
    const { path, status } = change;
    const { additions = 0, deletions = 0 } = files.get(path) ?? {};
    files.set(path, {
      path,
      status,
      additions: additions + change.additions,
      deletions: deletions + change.deletions,
    });
  }
  return [...files.values()];
}

/** Names the files that a turn has changed, as its steps are folded away. */
export function TurnChanges({ items }: { items: readonly ActivityItem[] }) {
  const { t } = useTranslator();
  const files = changedFiles(items);
  if (files.length === 0) return null;
  const { openWorkPanelTab } = useAppStore.getState();
  return (
    <div className="turn-changes">
      <span className="in-margin">
        <EditIcon size={15} aria-hidden="true" />
      </span>
      <ul>
        {files.slice(0, MAX_NAMED).map(({ path, status, additions, deletions }) => (
          <li key={path}>
            {status === 'deleted' ? <FilePath path={path} /> : <FileLink path={path} />}
            <DiffCounts additions={additions} deletions={deletions} />
          </li>
        ))}
        {files.length > MAX_NAMED && (
          <li>
            <button type="button" onClick={() => openWorkPanelTab(fixedWorkPanelTab('review'))}>
              {t('panel.review.filesChanged', { count: files.length })}
            </button>
          </li>
        )}
      </ul>
    </div>
  );
}
