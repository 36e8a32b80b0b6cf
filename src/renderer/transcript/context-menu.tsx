import { createContext, type MouseEvent, type ReactNode, useContext, useState } from 'react';
import { type Translation, useTranslator } from '#renderer/foundation';
import { ContextMenu, type ContextMenuItem, useContextMenu } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { CopiedText } from './message/copied-text.ts';

interface MenuSpec {
  /** The accessible name. */
  label: string;
  items: readonly ContextMenuItem[];
}

type OpenMenu = (event: MouseEvent, spec: MenuSpec) => void;

const OpenMenuContext = createContext<OpenMenu>(() => {});

/** The one context menu of a transcript: a second one closes the first. */
export function TranscriptContextMenuProvider({ children }: { children: ReactNode }) {
  const { contextMenu, openContextMenu, closeContextMenu } = useContextMenu();
  const [open] = useState<OpenMenu>(() => openContextMenu);
  return (
    <OpenMenuContext value={open}>
      {children}
      <ContextMenu state={contextMenu} onClose={closeContextMenu} />
    </OpenMenuContext>
  );
}

/** Opens the menu of a row. Without items, the click is left to what is around the row. */
export const useTranscriptContextMenu = () => useContext(OpenMenuContext);

function selectText(element: HTMLElement | null): void {
  if (element instanceof HTMLTextAreaElement) {
    element.focus();
    element.select();
    return;
  }
  if (element) document.getSelection()?.selectAllChildren(element);
}

export interface CopyActions {
  /** Copies what is selected, if anything is, and tells how that went. */
  copyText(text: CopiedText, selection?: string): Promise<void>;
  selectText(element: HTMLElement | null): void;
}

export function useCopyActions(): CopyActions {
  const { t } = useTranslator();
  return {
    async copyText(text, selection) {
      const wanted = selection || text;
      const { showToast } = useAppStore.getState();
      try {
        const copied = typeof wanted === 'string' ? wanted : await wanted();
        if (!copied) return;
        await navigator.clipboard.writeText(copied);
        showToast(t('chat.copied'), { variant: 'success' });
      } catch {
        showToast(t('chat.copyFailed'), { variant: 'error' });
      }
    },
    selectText,
  };
}

export interface CopyItemsOptions extends Pick<Translation, 't'> {
  /** The text of the row; nothing where there is none. */
  text: CopiedText | undefined;
  selectTarget(): HTMLElement | null;
  actions: CopyActions;
}

/** What the menus of all rows with a text begin with. */
export function copyItems({ t, text, selectTarget, actions }: CopyItemsOptions): ContextMenuItem[] {
  if (!text) return [];
  return [
    {
      id: 'copy',
      label: t('chat.copy'),
      onSelect: (selection) => void actions.copyText(text, selection),
    },
    {
      id: 'select-text',
      label: t('chat.selectMessageText'),
      onSelect: () => actions.selectText(selectTarget()),
    },
  ];
}
