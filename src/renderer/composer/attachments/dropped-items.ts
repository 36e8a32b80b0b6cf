import { create } from 'zustand';
import { showErrorToast } from '#renderer/commands';
import { useAppStore } from '#renderer/store';
import { attachDroppedItems } from './attach.ts';
import type { DroppedItem } from './transfer.ts';

/**
 * Folders that were dropped on the composer. The user says what is meant: `project.droppedFolder`
 * with `project.openAsProject` and `project.referenceFolder`.
 */
export const useDroppedDirectories = create<{ droppedDirectories: readonly DroppedItem[] }>()(
  () => ({
    droppedDirectories: [],
  }),
);

export function dismissDroppedDirectories(): void {
  useDroppedDirectories.setState({ droppedDirectories: [] });
}

export async function openDroppedFolderAsProject(): Promise<void> {
  const { droppedDirectories } = useDroppedDirectories.getState();
  dismissDroppedDirectories();
  try {
    for (const { path } of droppedDirectories) {
      if (path) await useAppStore.getState().activateProject(path);
    }
  } catch (error) {
    showErrorToast(error);
  }
}

/** Files that were dropped on the composer go into a draft; folders wait for the user's word. */
export function takeDroppedItems(key: string, items: readonly DroppedItem[]): void {
  const droppedDirectories = items.filter(({ isDirectory }) => isDirectory);
  if (droppedDirectories.length > 0) useDroppedDirectories.setState({ droppedDirectories });
  const files = items.filter(({ isDirectory }) => !isDirectory);
  if (files.length > 0) void attachDroppedItems(key, files);
}

/** Mentions the dropped folders in a draft. */
export function insertDroppedDirectoryPaths(key: string): void {
  const { droppedDirectories } = useDroppedDirectories.getState();
  dismissDroppedDirectories();
  void attachDroppedItems(key, droppedDirectories);
}
