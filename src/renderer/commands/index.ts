export { closeAccountDialog, openAccountDialog, useAccountDialog } from './account-dialog.ts';
export { runActiveExtensionCommand, runBuiltinCommand } from './builtin-commands.ts';
export { errorText, runMenuCommand, showErrorToast } from './commands.ts';
export { deleteProject } from './delete-project.ts';
export { focusComposer } from './focus.ts';
export {
  copyFilePath,
  type FileReference,
  openFileReference,
  openLink,
  openReference,
  revealFileReference,
} from './open-reference.ts';
export { openSession, openSessionById } from './open-session.ts';
export { type PluginShortcut, pluginShortcutsIn } from './plugin-shortcuts.ts';
export { ProjectMenuItems } from './project-menu-items.tsx';
export {
  isWebAddress,
  parentFolderPath,
  parseReference,
  type ReferenceSegment,
  type ReferenceTarget,
  resolveWorkspacePath,
  splitReferences,
} from './references.ts';
export { installShortcuts, offerShortcut, shortcutLabel, withShortcut } from './shortcuts.ts';
export { useTold } from './told.ts';
export { disabledUpdatesMessage, updateNoticeMessage, useUpdateState } from './updates.ts';
export { useProjects } from './use-projects.ts';
export { useTask } from './use-task.ts';
export {
  reopenSidebar,
  setSidebarWidth,
  toggleSidebar,
  useMaxSidebarWidth,
  useWindowState,
} from './window-state.ts';
