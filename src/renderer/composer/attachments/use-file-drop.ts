import { type DragEvent, useState } from 'react';
import { create } from 'zustand';
import { showError } from '#renderer/commands';
import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { attachDroppedItems } from './attach.ts';
import { type DroppedItem, filesFromDataTransfer, hasDroppedFiles } from './transfer.ts';

/**
 * Folders that were dropped on the composer. The user says what is meant: `project.droppedFolder`
 * with `project.openAsProject` and `project.referenceFolder`.
 */
export const useDroppedFolders = create<{ folders: readonly DroppedItem[] }>()(() => ({
  folders: [],
}));

export function dismissDroppedFolders(): void {
  useDroppedFolders.setState({ folders: [] });
}

export async function openDroppedFolders(): Promise<void> {
  const { folders } = useDroppedFolders.getState();
  dismissDroppedFolders();
  try {
    for (const { path } of folders) {
      if (path) await useAppStore.getState().activateProject(path);
    }
  } catch (error) {
    showError(error);
  }
}

/** Mentions them in a draft. */
export function insertDroppedFolders(key: string): void {
  const { folders } = useDroppedFolders.getState();
  dismissDroppedFolders();
  void attachDroppedItems(key, folders);
}

/** Lets files be dropped on an element. `handlers` go on it, `isTarget` while some hang over it. */
export function useFileDrop(key: string, disabled: boolean) {
  const [isTarget, setTarget] = useState(false);
  const accept = (event: DragEvent) => {
    if (!hasDroppedFiles(event.dataTransfer)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = disabled ? 'none' : 'copy';
    setTarget(!disabled);
  };
  return {
    isTarget,
    handlers: {
      onDragEnter: accept,
      onDragOver: accept,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) setTarget(false);
      },
      onDrop(event: DragEvent) {
        if (!hasDroppedFiles(event.dataTransfer)) return;
        event.preventDefault();
        setTarget(false);
        if (disabled) return;
        const items = filesFromDataTransfer(event.dataTransfer, api.getDroppedFilePath);
        const folders = items.filter(({ isDirectory }) => isDirectory);
        if (folders.length > 0) useDroppedFolders.setState({ folders });
        const files = items.filter(({ isDirectory }) => !isDirectory);
        if (files.length > 0) void attachDroppedItems(key, files);
      },
    },
  };
}
