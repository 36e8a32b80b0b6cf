import { type ReactNode, useState } from 'react';
import { useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions, StatusMark } from '#renderer/kit';
import { useAppStore } from '#renderer/store';

interface ConfirmDialogProps {
  title: string;
  action: string;
  /** The button's text while the action runs. */
  busyAction: string;
  isDanger?: boolean;
  /** The dialog stays open when it fails. */
  onConfirm(): Promise<void>;
  onClose(): void;
  children: ReactNode;
}

function ConfirmDialog(props: ConfirmDialogProps) {
  const { title, action, busyAction, isDanger = false, onConfirm, onClose, children } = props;
  const { t } = useTranslator();
  const { isBusy, run } = useTask();
  const confirm = async () => {
    if (await run(onConfirm)) onClose();
  };
  return (
    <Dialog title={title} busy={isBusy} onClose={onClose} initialFocus="dialog">
      <div className="dialog-thoughts">{children}</div>
      <DialogActions>
        <Button variant="ghost" disabled={isBusy} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button variant={isDanger ? 'danger' : 'primary'} busy={isBusy} onClick={confirm}>
          {isBusy ? busyAction : action}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** Ends the turns of sessions, and waits until they have ended. */
async function stopSessions(sessionIds: readonly string[]): Promise<void> {
  for (const id of sessionIds) await useAppStore.getState().abortSession(id);
}

export interface ProjectDeleteDialogProps {
  project: { name: string; sessionCount: number };
  runningSessionIds: readonly string[];
  /** Once nothing runs any more. */
  onDelete(): Promise<void>;
  onClose(): void;
}

/** Asks before a project is deleted in which something still runs. */
export function ProjectDeleteDialog(props: ProjectDeleteDialogProps) {
  const { project, runningSessionIds, onDelete, onClose } = props;
  const { name, sessionCount } = project;
  const { t, pieces } = useTranslator();
  const running = runningSessionIds.length;
  return (
    <ConfirmDialog
      title={t('project.deleteTitle')}
      action={t(running > 0 ? 'project.deleteRunningConfirm' : 'project.deleteConfirm')}
      busyAction={t('project.deleting')}
      isDanger
      onClose={onClose}
      onConfirm={async () => {
        await stopSessions(runningSessionIds);
        await onDelete();
      }}
    >
      <p>
        {pieces('project.deleteDescription', { name }).map(({ text, value }) =>
          value ? <strong key={text}>{text}</strong> : text,
        )}
      </p>
      <p>{t('project.deleteSessions', { count: sessionCount })}</p>
      {running > 0 && (
        <p>
          <StatusMark status="running" label={t('nav.sessionRunning')} />
          {t('project.deleteRunning', { count: running })}
        </p>
      )}
      <p className="is-aside">{t('project.deleteFolderKept')}</p>
    </ConfirmDialog>
  );
}

export interface ArchiveDialogProps {
  /** The session's title, or how many there are. */
  title: string;
  runningSessionIds: readonly string[];
  onArchive(): Promise<void>;
  onClose(): void;
}

/**
 * Asks before running sessions are archived: they are stopped, so that nothing goes on out of sight.
 * Archived ones begin nothing, not even when they hear that one they have waited for was stopped.
 */
export function ArchiveDialog({
  title,
  runningSessionIds,
  onArchive,
  onClose,
}: ArchiveDialogProps) {
  const { t } = useTranslator();
  // A session whose stop has failed no longer counts as running, and is to be stopped all the same.
  const [toStop] = useState(runningSessionIds);
  return (
    <ConfirmDialog
      title={t('nav.archiveRunningTitle', { title })}
      action={t('nav.archiveRunningConfirm')}
      busyAction={t('nav.archiveRunningConfirm')}
      onClose={onClose}
      onConfirm={async () => {
        await onArchive();
        await stopSessions(toStop);
      }}
    >
      <p>
        <StatusMark status="running" label={t('nav.sessionRunning')} />
        {t('nav.archiveRunning')}
      </p>
    </ConfirmDialog>
  );
}
