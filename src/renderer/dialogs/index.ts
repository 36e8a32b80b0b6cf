import './dialogs.css';

/** Dialogs about sessions and projects, for the whole window. */
export { ArchiveDialog, ProjectDeleteDialog } from './confirm-dialogs.tsx';
export { CreateProjectDialog } from './create-project-dialog.tsx';
export { ProjectEditDialog } from './edit-project-dialog.tsx';
export { SessionRenameDialog } from './rename-dialog.tsx';
