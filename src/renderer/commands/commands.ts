import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { AppMenuCommand } from '#shared/app';
import { messageOf } from '#shared/errors';
import { legibleName } from '#shared/legible';
import { record } from '#shared/values';
import { focusComposer } from './focus.ts';
import { checkForUpdates } from './updates.ts';
import { toggleSidebar, useWindowState } from './window-state.ts';

/** Failures that are said in the user's language. Some name a place or an item. */
const TOLD = [
  'HOST_UNAVAILABLE',
  'OPEN_FAILED',
  'KEY_STORE_CLOSED',
  'NAME_TAKEN',
  'NO_SKILL_THERE',
  'SKILL_THERE',
  'PROJECT_FOLDER_MISSING',
  'SERVER_CHANGED',
  'GIT_SIGN_IN',
  'PLUGIN_NETWORK',
  'PLAN_ARTIFACT_NOT_READY',
  'PLAN_ARTIFACT_HASH_MISMATCH',
] as const;

/** What to tell the user of a failure. */
export function errorText(error: unknown): string {
  const { code, details } = record(error) ?? {};
  const place = legibleName(String(record(details)?.place));
  const told = TOLD.find((known) => known === code);
  return told ? translator.t(`errors.${told}`, { place }) : messageOf(error);
}

export const showErrorToast = (error: unknown) =>
  useAppStore.getState().showToast(errorText(error), { variant: 'error' });

/** Opens the search over everything; where it is open, what stands in its field is selected. */
function openSearch(): void {
  useWindowState.setState({ searchOpen: true });
  requestAnimationFrame(() => {
    document.querySelector<HTMLInputElement>('.global-search input')?.select();
  });
}

const COMMANDS: Record<AppMenuCommand, () => unknown> = {
  async newTask() {
    useWindowState.setState({ workPanelMaximized: false });
    await useAppStore.getState().newSession();
    focusComposer();
  },
  openProject: () => useAppStore.getState().openProject(),
  openSearch,
  openCommandPalette: openSearch,
  toggleSidebar,
  openSettings: () => useAppStore.getState().setSettingsTab('general'),
  openHelp: () => useAppStore.getState().setSettingsTab('about'),
  openLogs: () => api.openLogs(),
  checkForUpdates,
};

/** Runs a command of the menus or shortcuts. Failures become toasts. */
export async function runMenuCommand(command: AppMenuCommand): Promise<void> {
  try {
    await COMMANDS[command]();
  } catch (error) {
    showErrorToast(error);
  }
}
