export { runMenuCommand, showError } from './commands.ts';
export { focusComposer } from './focus.ts';
export { installShortcuts, shortcutLabel, withShortcut } from './shortcuts.ts';
export { useProjects } from './use-projects.ts';
export { setSidebarWidth, toggleSidebar, useWindowState } from './window-state.ts';
