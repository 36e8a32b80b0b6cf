import './dialogs.css';

/** What is asked about sessions and projects, wherever in the window. */
export { ArchiveDialog, ProjectDeleteDialog } from './confirm-dialogs.tsx';
export { CreateProjectDialog } from './create-project-dialog.tsx';
export { ProjectEditDialog } from './edit-project-dialog.tsx';
export { SessionRenameDialog } from './rename-dialog.tsx';
