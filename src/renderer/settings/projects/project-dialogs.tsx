/*
 * Draws the one dialog that the project detail asked for, chosen by its `kind`. Nothing is kept
 * here: the parent holds the request and takes the dialog away on `onClose`.
 */
import { ProjectDeleteDialog, ProjectEditDialog, SessionRenameDialog } from '#renderer/dialogs';
import { runningIdsOf, useAppStore } from '#renderer/store';
import type { ProjectGroup } from '#shared/host';
import { ProjectInstructionsDialog } from './instructions-dialog.tsx';
import { ProjectMemoryDialog } from './memory-dialog.tsx';
import { removeProject } from './project-actions.ts';
import type { ProjectDialog } from './project-detail.tsx';
import { deletedWith } from './project-index.ts';

export interface ProjectDialogsProps {
  dialog: ProjectDialog;
  onClose(): void;
  /**
   * Called by the edit dialog alone, once the store has the new name.
   */
  onGroupSaved(group: ProjectGroup): void;
}

/** The dialogs about a project. Loaded with the first of them. */
export function ProjectDialogs({ dialog, onClose, onGroupSaved }: ProjectDialogsProps) {
  // Comes first because this kind carries a session and no `entry`, which the rest relies on.
  if (dialog.kind === 'rename') {
    return <SessionRenameDialog session={dialog.session} onClose={onClose} />;
  }
  const { entry } = dialog;
  // The number shown and the check for running sessions use this same list, so they agree on what
  // would be deleted.
  const deleted = deletedWith(entry);
  switch (dialog.kind) {
    case 'instructions':
      return <ProjectInstructionsDialog project={entry} onClose={onClose} />;
    case 'memory':
      return <ProjectMemoryDialog project={entry} onClose={onClose} />;
    case 'edit':
      return (
        <ProjectEditDialog
          project={entry}
          onClose={onClose}
          onSaved={(group) => {
            useAppStore.getState().renameProject(group.primaryPath, group.name);
            onGroupSaved(group);
          }}
        />
      );
    // This is `delete`, the one kind left. A new kind needs a case of its own above, or it would
    // open the deletion dialog.
    default:
      return (
        <ProjectDeleteDialog
          project={{ name: entry.name, sessionCount: deleted.length }}
          runningSessionIds={runningIdsOf(useAppStore.getState(), deleted)}
          onDelete={() => removeProject(entry)}
          onClose={onClose}
        />
      );
  }
}
