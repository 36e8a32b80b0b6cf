/*
 * Builds the edit menu that opens on a right click in the composer's field. Opening it focuses the
 * field, notes whether something is selected, and fixes from that which entries are disabled. A
 * chosen entry focuses the field again and hands its action to the native side.
 */
import type { MouseEvent, RefObject } from 'react';
import { api, type Translation, useTranslator } from '#renderer/foundation';
import {
  type ContextMenuItem,
  CopyIcon,
  CutIcon,
  type Icon,
  PasteIcon,
  SelectAllIcon,
  useContextMenu,
} from '#renderer/kit';
import type { NativeMenuAction } from '#shared/app';
import type { TextKey } from '#shared/texts';

interface EditMenu {
  t: Translation['t'];
  inputBlocked: boolean;
  hasSelection: boolean;
  run(action: NativeMenuAction): void;
}

/**
 * Cut needs both a writable field and a selection, copy only a selection, paste only a writable
 * field. With a blocked field and selected text, copy and select all remain.
 */
function editMenuItems({ t, inputBlocked, hasSelection, run }: EditMenu): ContextMenuItem[] {
  const item = (
    id: string,
    text: TextKey,
    Picture: Icon,
    action: NativeMenuAction,
    disabled: boolean,
  ): ContextMenuItem => ({
    id,
    label: t(text),
    icon: <Picture size={14} />,
    disabled,
    onSelect: () => run(action),
  });
  return [
    item('cut', 'composer.cut', CutIcon, 'cut', inputBlocked || !hasSelection),
    item('copy', 'composer.copy', CopyIcon, 'copy', !hasSelection),
    item('paste', 'composer.paste', PasteIcon, 'paste', inputBlocked),
    item('select-all', 'composer.selectAll', SelectAllIcon, 'selectAll', false),
  ];
}

/** The context menu of the field. Its entries do the same as the system's own commands. */
export function useComposerContextMenu(
  inputRef: RefObject<HTMLElement | null>,
  inputBlocked: boolean,
) {
  const { t } = useTranslator();
  const { contextMenu, openContextMenu, closeContextMenu } = useContextMenu();
  const focus = () => inputRef.current?.focus({ preventScroll: true });
  const onContextMenu = (event: MouseEvent) => {
    focus();
    // Read once, at opening. A missing selection gives undefined, which is not false, and so
    // counts as nothing selected.
    const hasSelection = document.getSelection()?.isCollapsed === false;
    const run = (action: NativeMenuAction) => {
      // The selection is as it was: the field has kept it.
      focus();
      // A failed action is dropped without a message.
      api.nativeMenuAction(action).catch(() => {});
    };
    openContextMenu(event, {
      label: t('composer.editMenu'),
      items: editMenuItems({ t, inputBlocked, hasSelection, run }),
    });
  };
  return { contextMenu, closeContextMenu, onContextMenu };
}
