import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { AppMenuCommand } from '#shared/app';
import { messageOf } from '#shared/errors';
import type { TextKey } from '#shared/texts';
import { focusComposer, focusSoon } from './focus.ts';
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

/** For a page that is still to be built. */
const saysLater = (name: TextKey) => () => {
  throw new Error(`${translator.t(name)}: not available yet`);
};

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
  openSettings: saysLater('nav.settings'),
  openHelp: saysLater('menu.help'),
  openLogs: () => api.openLogs(),
  async checkForUpdates() {
    const { status } = await api.updatesCheck();
    if (status !== 'up-to-date') return;
    useAppStore.getState().showToast(translator.t('updates.upToDate'), { variant: 'success' });
  },
};

/** What menus and shortcuts ask of the window. Failures become toasts. */
export async function runMenuCommand(command: AppMenuCommand): Promise<void> {
  try {
    await COMMANDS[command]();
  } catch (error) {
    showError(error);
  }
}
