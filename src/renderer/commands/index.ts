export { runMenuCommand, showError } from './commands.ts';
export { installShortcuts, shortcutLabel, withShortcut } from './shortcuts.ts';
export { useProjects } from './use-projects.ts';
export { focusSoon, setSidebarWidth, toggleSidebar, useWindowState } from './window-state.ts';
