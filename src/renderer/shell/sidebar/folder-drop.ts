/*
 * Opens dropped folders as projects, and warns when a drop holds no folder with a path.
 */
import { showErrorToast } from '#renderer/commands';
import { useFileDrop } from '#renderer/composer';
import { translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';

async function openFolders(paths: readonly string[]): Promise<void> {
  const { showToast, activateProject } = useAppStore.getState();
  if (paths.length === 0) {
    showToast(translator.t('nav.dropFolderToAddProject'), { variant: 'warning' });
  }
  // One after the other. A failure becomes a toast and doesn't keep the remaining folders from
  // opening.
  for (const path of paths) await activateProject(path).catch(showErrorToast);
}

/** Folders that are dropped on a list become projects. */
export const useFolderDrop = () =>
  useFileDrop((items) => {
    const folders = items.filter(({ isDirectory }) => isDirectory);
    // An item without a path becomes an empty list, which `flatMap` leaves out.
    void openFolders(folders.flatMap(({ path }) => path || []));
  });
