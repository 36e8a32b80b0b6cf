/*
 * Builds the entries that files and web addresses in a text offer in the context menu. The
 * builders use no hooks: labels come from the global translator and functions from the store's
 * current state, so event handlers can call them at the moment a menu opens.
 */
import { copyFilePath, type FileReference, revealFileReference } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { type ContextMenuItem, CopyIcon, ExternalIcon, FolderIcon, PanelIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';

/** The menu of a file that a text mentions. */
export function fileMenuItems(file: FileReference): ContextMenuItem[] {
  return [
    {
      id: 'reveal-in-folder',
      label: translator.t('chat.revealFileInFolder'),
      icon: <FolderIcon size={14} />,
      onSelect: () => revealFileReference(file),
    },
    {
      id: 'copy-full-path',
      label: translator.t('chat.copyFullPath'),
      icon: <CopyIcon size={14} />,
      separatorBefore: true,
      onSelect: () => copyFilePath(file, 'absolute'),
    },
    {
      id: 'copy-relative-path',
      label: translator.t('chat.copyRelativePath'),
      icon: <CopyIcon size={14} />,
      onSelect: () => copyFilePath(file, 'relative'),
    },
  ];
}

/**
 * `writeText` rejects when, for example, the clipboard is denied. That ends in a toast here, so
 * the menu entry needs no handler of its own.
 */
async function copyAddress(url: string) {
  const { showToast } = useAppStore.getState();
  try {
    await navigator.clipboard.writeText(url);
    showToast(translator.t('settings.linkCopied'), { variant: 'success' });
  } catch {
    showToast(translator.t('settings.linkCopyFailed'), { variant: 'error' });
  }
}

export function linkMenuItems(url: string): ContextMenuItem[] {
  const { openUrlInWorkPanel, showToast } = useAppStore.getState();
  // Shows the error's own message, which isn't translated, unlike the toasts of `copyAddress`.
  const fail = (error: Error) => showToast(error.message, { variant: 'error' });
  return [
    {
      id: 'open-external',
      label: translator.t('settings.linkContextMenuOpenExternal'),
      icon: <ExternalIcon size={14} />,
      // Opening outside is asynchronous, so a failure arrives as a rejection and is caught here;
      // otherwise the press would seem to do nothing.
      onSelect: () => api.browserOpenExternal(url).catch(fail),
    },
    {
      id: 'open-workpanel',
      label: translator.t('settings.linkContextMenuOpenWorkpanel'),
      icon: <PanelIcon size={14} />,
      onSelect: () => openUrlInWorkPanel(url),
    },
    {
      id: 'copy-address',
      label: translator.t('settings.linkContextMenuCopy'),
      icon: <CopyIcon size={14} />,
      separatorBefore: true,
      onSelect: () => copyAddress(url),
    },
  ];
}
