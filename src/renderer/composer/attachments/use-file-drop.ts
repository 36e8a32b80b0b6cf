import { type DragEvent, useState } from 'react';
import { api } from '#renderer/foundation';
import { type DroppedItem, filesFromDataTransfer, hasDroppedFiles } from './transfer.ts';

/**
 * Lets files and folders be dropped on an element. `handlers` go on it, `dropTargetActive` is true
 * while some hang over it. `onDrop` gets them.
 */
export function useFileDrop(onDrop: (items: DroppedItem[]) => void, disabled = false) {
  const [dropTargetActive, setDropTargetActive] = useState(false);
  const accept = (event: DragEvent) => {
    if (!hasDroppedFiles(event.dataTransfer)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = disabled ? 'none' : 'copy';
    setDropTargetActive(!disabled);
  };
  return {
    dropTargetActive,
    handlers: {
      onDragEnter: accept,
      onDragOver: accept,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) setDropTargetActive(false);
      },
      onDrop(event: DragEvent) {
        if (!hasDroppedFiles(event.dataTransfer)) return;
        event.preventDefault();
        setDropTargetActive(false);
        if (disabled) return;
        // What was dropped can be read only while the drop is being told.
        onDrop(filesFromDataTransfer(event.dataTransfer, api.getDroppedFilePath));
      },
    },
  };
}
