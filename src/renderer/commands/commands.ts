import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { AppMenuCommand } from '#shared/app';
import { messageOf } from '#shared/errors';
import { focusComposer, focusSoon } from './focus.ts';
import { checkForUpdates } from './updates.ts';
import { toggleSidebar, useWindowState } from './window-state.ts';

export function showError(error: unknown): void {
  useAppStore.getState().showToast(messageOf(error), { variant: 'error' });
}

/** Lets the user choose a folder, and opens it as a project. */
export async function openProjectFolder(): Promise<void> {
  const { workspace } = await api.openProject();
  if (workspace) await useAppStore.getState().activateProject(workspace.path);
}

function openSearch(): void {
  useWindowState.setState({ sidebarCollapsed: false });
  focusSoon('.sidebar-search input');
}

const COMMANDS: Record<AppMenuCommand, () => unknown> = {
  async newTask() {
    await useAppStore.getState().newSession();
    // The list shows the new task, not what was searched for before.
    useWindowState.setState({ sessionQuery: '' });
    focusComposer();
  },
  openProject: openProjectFolder,
  openSearch,
  openCommandPalette: openSearch,
  toggleSidebar,
  openSettings: () => useAppStore.getState().setSettingsTab('general'),
  openHelp: () => useAppStore.getState().setSettingsTab('about'),
  openLogs: () => api.openLogs(),
  checkForUpdates,
};

/** What menus and shortcuts ask of the window. Failures become toasts. */
export async function runMenuCommand(command: AppMenuCommand): Promise<void> {
  try {
    await COMMANDS[command]();
  } catch (error) {
    showError(error);
  }
}
