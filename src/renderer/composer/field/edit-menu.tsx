import type { RefObject } from 'react';
import { api, type Translation } from '#renderer/foundation';
import {
  type ContextMenuItem,
  CopyIcon,
  CutIcon,
  type Icon,
  PasteIcon,
  SelectAllIcon,
} from '#renderer/kit';
import type { NativeMenuAction } from '#shared/app';
import type { TextKey } from '#shared/texts';

interface EditMenu {
  t: Translation['t'];
  inputBlocked: boolean;
  hasSelection: boolean;
  field: RefObject<HTMLElement | null>;
}

/** The context menu of the field. Its entries do the same as the system's own commands. */
export function editMenuItems({
  t,
  inputBlocked,
  hasSelection,
  field,
}: EditMenu): ContextMenuItem[] {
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
    onSelect() {
      // The selection is as it was: the field has kept it.
      field.current?.focus({ preventScroll: true });
      api.nativeMenuAction(action).catch(() => {});
    },
  });
  return [
    item('cut', 'composer.cut', CutIcon, 'cut', inputBlocked || !hasSelection),
    item('copy', 'composer.copy', CopyIcon, 'copy', !hasSelection),
    item('paste', 'composer.paste', PasteIcon, 'paste', inputBlocked),
    item('select-all', 'composer.selectAll', SelectAllIcon, 'selectAll', false),
  ];
}
