export { type CommandPalette, createCommandPalette } from './command-palette.ts';
export { type ComposerCommandService, createComposerCommandService } from './composer-commands.ts';
export type { ClipboardHistory } from './file-requests.ts';
export { createFileOpener } from './files/open-file.ts';
export { previewFile } from './files/openable-files.ts';
export {
  resolveRealPathForCreateWithinRoot,
  resolveRealPathWithinRoot,
} from './files/paths-within-root.ts';
export { realPathWithin, resolveLocalFile } from './local-file.ts';
export { managedProjectPath } from './managed-project.ts';
export { createProjectGroups, type ProjectGroups } from './project-groups.ts';
export { registerWorkspaceIpc } from './requests.ts';
