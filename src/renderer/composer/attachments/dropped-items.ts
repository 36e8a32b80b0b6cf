import { create } from 'zustand';
import { showError } from '#renderer/commands';
import { useAppStore } from '#renderer/store';
import { attachDroppedItems } from './attach.ts';
import type { DroppedItem } from './transfer.ts';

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

/** Files that were dropped on the composer go into a draft; folders wait for the user's word. */
export function takeDroppedItems(key: string, items: readonly DroppedItem[]): void {
  const folders = items.filter(({ isDirectory }) => isDirectory);
  if (folders.length > 0) useDroppedFolders.setState({ folders });
  const files = items.filter(({ isDirectory }) => !isDirectory);
  if (files.length > 0) void attachDroppedItems(key, files);
}

/** Mentions them in a draft. */
export function insertDroppedFolders(key: string): void {
  const { folders } = useDroppedFolders.getState();
  dismissDroppedFolders();
  void attachDroppedItems(key, folders);
}
