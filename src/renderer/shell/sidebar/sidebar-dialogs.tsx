/*
 * Turns the request that a sidebar menu has left into the dialog for its kind. The kinds are
 * tested one after another, and what is left at the end is the deletion of a project. Each dialog
 * gets its callbacks here.
 */
import { deleteProject } from '#renderer/commands';
import {
  ArchiveDialog,
  ProjectDeleteDialog,
  ProjectEditDialog,
  SessionRenameDialog,
} from '#renderer/dialogs';
import { useTranslator } from '#renderer/foundation';
import { displayTitle, runningIdsOf, useAppStore } from '#renderer/store';
import { archiveProject, archiveSession, archiveSessions } from './session-actions.ts';
import type { SidebarDialog } from './sidebar-menu.tsx';

/**
 * Read while drawing, without a subscription: a session that starts or stops later does not by
 * itself redraw the dialog.
 */
const runningOf = (sessions: readonly { id: string }[]) =>
  runningIdsOf(useAppStore.getState(), sessions);

/** The dialogs of the sidebar's menus. Loaded with the first of them. */
export function SidebarDialogs(props: { dialog: SidebarDialog; onClose(): void }) {
  const { dialog, onClose } = props;
  const { t } = useTranslator();
  if (dialog.kind === 'rename') {
    return <SessionRenameDialog session={dialog.session} onClose={onClose} />;
  }
  if (dialog.kind === 'archive') {
    const { sessions } = dialog;
    // A single session is named by its title, several by their count; `first` is undefined for an
    // empty list, which shows a count of 0.
    const [first] = sessions;
    return (
      <ArchiveDialog
        title={
          first && sessions.length === 1
            ? `“${displayTitle(first.title)}”`
            : t('project.sessionsCount', { count: sessions.length })
        }
        runningSessionIds={runningOf(sessions)}
        onArchive={() =>
          sessions.length === 1 && first ? archiveSession(first) : archiveSessions(sessions)
        }
        onClose={onClose}
      />
    );
  }
  // Only the project kinds get this far, so the type has a `group` from here on.
  const { group } = dialog;
  const { name, path, sessions } = group;
  if (dialog.kind === 'edit-project') {
    return (
      <ProjectEditDialog
        project={{ name, path }}
        onClose={onClose}
        onSaved={(saved) => useAppStore.getState().renameProject(path, saved.name)}
      />
    );
  }
  if (dialog.kind === 'archive-project') {
    return (
      <ArchiveDialog
        title={name}
        runningSessionIds={runningOf(sessions)}
        onArchive={() => archiveProject(group)}
        onClose={onClose}
      />
    );
  }
  return (
    <ProjectDeleteDialog
      project={{ name, sessionCount: sessions.length }}
      runningSessionIds={runningOf(sessions)}
      onDelete={() => deleteProject(group)}
      onClose={onClose}
    />
  );
}
