import { ProjectDeleteDialog, ProjectEditDialog, SessionRenameDialog } from '#renderer/dialogs';
import { runningIdsOf, useAppStore } from '#renderer/store';
import type { ProjectGroup } from '#shared/host';
import { ProjectInstructionsDialog } from './instructions-dialog.tsx';
import { ProjectMemoryDialog } from './memory-dialog.tsx';
import { removeProject } from './project-actions.ts';
import type { ProjectDialog } from './project-detail.tsx';

export interface ProjectDialogsProps {
  dialog: ProjectDialog;
  onClose(): void;
  onGroupSaved(group: ProjectGroup): void;
}

/** The dialogs about a project. Loaded with the first of them. */
export function ProjectDialogs({ dialog, onClose, onGroupSaved }: ProjectDialogsProps) {
  if (dialog.kind === 'rename') {
    return <SessionRenameDialog session={dialog.session} onClose={onClose} />;
  }
  const { entry } = dialog;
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
    default:
      return (
        <ProjectDeleteDialog
          project={{ name: entry.name, sessionCount: entry.sessions.length }}
          runningSessionIds={runningIdsOf(useAppStore.getState(), entry.sessions)}
          onDelete={() => removeProject(entry)}
          onClose={onClose}
        />
      );
  }
}
