/*
 * Shows changes to files as cards that open to their lines, from two sources: the change recorded
 * with a call, and a file's present difference from the last commit. Both share `ChangeCard` for
 * the heading and `ChangedLines` for the body, so a `FileDiff` is first brought into the shape of
 * a recorded change. Only recorded changes carry a way back, which runs through the store. A body
 * is mounted only while its card is open, so its state and its reading of lines begin anew with
 * each opening.
 */
import './review-change.css';
import { type ReactNode, useEffect, useId, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  CheckIcon,
  ChevronIcon,
  DiffSheet,
  joinClassNames,
  languageForPath,
  UndoIcon,
} from '#renderer/kit';
import { useAppStore, workspaceChangeOf } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import type { WorkspaceChangeReview } from '#shared/host';
import type { FileDiff } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import { useIsKeptHere, useIsRunning } from '../session.ts';
import { FilePath } from './file-path.tsx';

/**
 * The keys are also the type of a card's status, so a new status needs its letter here. An
 * untracked file is marked like an added one.
 */
const STATUS_MARKS = {
  added: 'A',
  modified: 'M',
  deleted: 'D',
  renamed: 'R',
  untracked: 'A',
} as const;

type Counts = Pick<WorkspaceChangeReview, 'additions' | 'deletions'>;

/** "+2 −1" */
export function DiffCounts({ additions, deletions }: Counts) {
  // A count of zero is left out of the picture, but the label gets both: 2 and 0 show "+2" alone.
  const { t } = useTranslator();
  return (
    <span
      className="diff-counts tabular"
      role="img"
      aria-label={t('chat.reviewChangeCounts', { additions, deletions })}
    >
      {additions > 0 && <ins>+{additions}</ins>}
      {deletions > 0 && <del>−{deletions}</del>}
    </span>
  );
}

interface ChangedLinesProps {
  change: Pick<WorkspaceChangeReview, 'path' | 'hunks' | 'binary' | 'truncated'>;
  compact: boolean;
}

function ChangedLines({ change, compact }: ChangedLinesProps) {
  const { t } = useTranslator();
  // These checks go from the most telling reason to the least. A binary or oversized change may
  // have no hunks either, and would otherwise get the vaguer note about missing details.
  if (change.binary) return <p className="review-change-note">{t('panel.review.binary')}</p>;
  if (change.truncated) return <p className="review-change-note">{t('panel.review.tooLarge')}</p>;
  // A file whose lines could not be read also ends here, as `useLines` gives it an empty list.
  if (change.hunks.length === 0) {
    return <p className="review-change-note">{t('panel.review.noLineDetails')}</p>;
  }
  return (
    <DiffSheet
      hunks={change.hunks}
      language={languageForPath(change.path)}
      hidesFirstHeader={!compact}
    />
  );
}

/** The way back from a change, as long as there is one. */
function Rollback({
  message,
  change,
  onRolledBack,
}: Pick<ReviewChangeProps, 'message' | 'onRolledBack'> & { change: WorkspaceChangeReview }) {
  const { t } = useTranslator();
  const isRunning = useIsRunning();
  // What another machine has changed lies there.
  const isHere = useIsKeptHere();
  // A conflict leaves the button in place for another try, while an unavailable way back replaces
  // it with a text for as long as this component is mounted.
  const [isBusy, setBusy] = useState(false);
  const [hasConflict, setConflict] = useState(false);
  const [isUnavailable, setUnavailable] = useState(false);
  // Stands before the test below, so that a change already undone says so even where it could not
  // be undone from here.
  if (change.state === 'rolledBack') {
    return (
      <span className="review-change-state">
        <CheckIcon size={13} />
        {t('panel.review.rolledBack')}
      </span>
    );
  }
  if (!change.reversible || !isHere || isUnavailable) return t('panel.review.rollbackUnavailable');
  const rollBack = async () => {
    setBusy(true);
    // Takes the old warning away while the new try runs.
    setConflict(false);
    const { rollbackWorkspaceChange } = useAppStore.getState();
    const answer = await rollbackWorkspaceChange(message.id, change.snapshotId);
    setBusy(false);
    // Without an answer both flags end up false, and the button can be pressed again.
    setConflict(answer?.status === 'conflict');
    setUnavailable(answer?.status === 'unavailable');
    // A change that had been undone before counts as a success too, so the caller hears of it in
    // both cases.
    if (answer?.status === 'rolledBack' || answer?.status === 'alreadyRolledBack') {
      onRolledBack?.(message);
    }
  };
  return (
    <>
      <Button variant="ghost" size="sm" busy={isBusy} disabled={isRunning} onClick={rollBack}>
        {!isBusy && <UndoIcon size={13} />}
        {t(isBusy ? 'panel.review.rollingBack' : 'panel.review.rollback')}
      </Button>
      {hasConflict && (
        <span className="review-change-conflict">{t('panel.review.rollbackConflict')}</span>
      )}
    </>
  );
}

interface ReviewChangeProps {
  message: TranscriptMessage;
  /** True in a list of changes, where the way back always shows. */
  compact?: boolean;
  /** Called with the changed message, for one that the store may not have. */
  onRolledBack?(message: TranscriptMessage): void;
}

/** The change of one call to a file, with the way back. */
export function ReviewChangeBody({ message, compact = false, onRolledBack }: ReviewChangeProps) {
  // A message without a recorded change draws nothing.
  const change = workspaceChangeOf(message);
  return (
    change && (
      <div className="review-change-body">
        <ChangedLines change={change} compact={compact} />
        <div className={joinClassNames('review-change-card-actions', compact && 'is-compact')}>
          <Rollback message={message} change={change} onRolledBack={onRolledBack} />
        </div>
      </div>
    )
  );
}

interface ChangeCardProps extends Counts {
  path: string;
  status: keyof typeof STATUS_MARKS;
  state?: WorkspaceChangeReview['state'];
  /** Drawn when somebody opens it. */
  children: ReactNode;
}

/** A change in a list of them: which file it was, and what has happened to it behind that. */
function ChangeCard({ path, status, state = 'active', children, ...counts }: ChangeCardProps) {
  const { t } = useTranslator();
  // Cards begin closed. Closing one unmounts its children, and with them a conflict warning or
  // lines that were read.
  const [isOpen, setOpen] = useState(false);
  // Named in `aria-controls` only while the card is open, since no element carries the id
  // otherwise.
  const bodyId = useId();
  const isRolledBack = state === 'rolledBack';
  // The button's label replaces its content for screen readers, so status, path and counts all
  // have to be in it.
  const label = t(isOpen ? 'chat.reviewChangeHide' : 'chat.reviewChangeShow', {
    status: t(`panel.review.status.${status}`),
    path: legibleName(path),
    ...counts,
  });
  return (
    <section
      className={joinClassNames('review-change-card', isOpen && 'open')}
      data-state={state}
      data-status={status}
    >
      <button
        type="button"
        className="review-change-card-header"
        title={legibleName(path)}
        aria-label={isRolledBack ? `${label} · ${t('panel.review.rolledBack')}` : label}
        aria-expanded={isOpen}
        aria-controls={isOpen ? bodyId : undefined}
        onClick={() => setOpen(!isOpen)}
      >
        <span className={`review-change-card-mark is-${status}`}>{STATUS_MARKS[status]}</span>
        <FilePath path={path} />
        <span className="review-change-card-end">
          {isRolledBack ? t('panel.review.rolledBack') : <DiffCounts {...counts} />}
        </span>
        <ChevronIcon size={13} />
      </button>
      {isOpen && (
        <div id={bodyId} className="review-change-card-body">
          {children}
        </div>
      )}
    </section>
  );
}

/** The change of one call, as a card. */
export function ReviewChangeCard({ message, onRolledBack }: Omit<ReviewChangeProps, 'compact'>) {
  const change = workspaceChangeOf(message);
  // Without a change there would be no path or status for the heading.
  if (!change) return null;
  const { path, status, state, additions, deletions } = change;
  return (
    <ChangeCard {...{ path, status, state, additions, deletions }}>
      <ReviewChangeBody message={message} compact onRolledBack={onRolledBack} />
    </ChangeCard>
  );
}

/** The file with its lines, which are read now where they did not come along. */
function useLines(file: FileDiff): FileDiff | undefined {
  // Undefined until the first answer; the body draws nothing for that time.
  const [read, setRead] = useState<FileDiff>();
  useEffect(() => {
    // Lines that came along are used as they are, and nothing is asked for.
    if (!file.lacksLines) return;
    // Each run of the effect has its own flag. An answer that arrives after the card was closed or
    // got another file is dropped instead of overwriting newer lines.
    let isCurrent = true;
    const { path, oldPath } = file;
    // A file with an old path is asked for under both names; the answer is then picked by the
    // present one.
    const paths = oldPath === undefined ? [path] : [path, oldPath];
    // A file that was rolled back has no changed lines any more.
    const show = (files: FileDiff[] = []) => {
      if (isCurrent) setRead(files.find((one) => one.path === path) ?? { ...file, hunks: [] });
    };
    // The second handler takes a failed call and shows the file without hunks. Otherwise the body
    // would stay empty and the rejection go unhandled.
    api.workspaceDiff({ paths }).then(
      ({ files }) => show(files),
      () => show(),
    );
    return () => {
      isCurrent = false;
    };
  }, [file]);
  return file.lacksLines ? read : file;
}

function FileDiffBody({ file }: { file: FileDiff }) {
  const known = useLines(file);
  if (!known) return null;
  const { path, binary, tooLarge, hunks } = known;
  // `ChangedLines` knows an oversized file as `truncated`, so `tooLarge` is passed on under that
  // name.
  const change = {
    path,
    hunks,
    ...(binary && { binary }),
    ...(tooLarge && { truncated: tooLarge }),
  };
  return (
    <div className="review-change-body">
      <ChangedLines change={change} compact />
    </div>
  );
}

/** How a file differs from the last commit, whoever changed it. */
export function FileDiffCard({ file }: { file: FileDiff }) {
  // No state is passed, so the card falls back to "active" and shows its counts. There is no
  // recorded snapshot behind such a file, and so no way back in its body.
  const { path, status, additions, deletions } = file;
  return (
    <ChangeCard {...{ path, status, additions, deletions }}>
      <FileDiffBody file={file} />
    </ChangeCard>
  );
}
