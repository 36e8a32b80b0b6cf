import { type DragEvent, useState } from 'react';
import { showError } from '#renderer/commands';
import { filesFromDataTransfer, hasDroppedFiles } from '#renderer/composer';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';

/** The folders among what was dropped. It can be read only while the drop is being told. */
const droppedFolders = (transfer: DataTransfer): string[] =>
  filesFromDataTransfer(transfer, api.getDroppedFilePath).flatMap(({ path, isDirectory }) =>
    isDirectory && path ? path : [],
  );

async function openFolders(paths: readonly string[]): Promise<void> {
  const { showToast, activateProject } = useAppStore.getState();
  if (paths.length === 0) {
    showToast(translator.t('nav.dropFolderToAddProject'), { variant: 'warning' });
  }
  for (const path of paths) await activateProject(path).catch(showError);
}

/** Folders that are dropped on a list become projects. */
export function useFolderDrop() {
  const [isTarget, setTarget] = useState(false);
  const accept = (event: DragEvent) => {
    if (!hasDroppedFiles(event.dataTransfer)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    setTarget(true);
  };
  return {
    isTarget,
    dropProps: {
      onDragEnter: accept,
      onDragOver: accept,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) setTarget(false);
      },
      onDrop(event: DragEvent) {
        setTarget(false);
        if (!hasDroppedFiles(event.dataTransfer)) return;
        event.preventDefault();
        void openFolders(droppedFolders(event.dataTransfer));
      },
    },
  };
}
