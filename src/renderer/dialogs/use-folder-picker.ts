import { useEffect, useRef, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api } from '#renderer/foundation';

/**
 * Lets the user choose folders, once at a time. Nothing comes of it when the dialog has gone. What
 * stands around the button is busy meanwhile, so that the keyboard comes back to it.
 */
export function useFolderPicker() {
  const [isPicking, setPicking] = useState(false);
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  const pick = async (onPick: (folders: string[]) => void) => {
    if (isPicking) return;
    setPicking(true);
    try {
      const { folders, canceled } = await api.pickProjectFolders();
      if (isOpen.current && !canceled && folders.length > 0) onPick(folders);
    } catch (error) {
      if (isOpen.current) showErrorToast(error);
    }
    setPicking(false);
  };
  return { isPicking, pick };
}
