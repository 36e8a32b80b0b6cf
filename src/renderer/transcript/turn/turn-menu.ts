import type { Translation } from '#renderer/foundation';
import type { ContextMenuItem } from '#renderer/kit';
import type { CopyActions } from '../context-menu.tsx';
import type { CopiedText } from '../message/copied-text.ts';

export interface TurnMenuOptions extends Pick<Translation, 't'> {
  /** The agent's text; nothing where there is none. */
  answer: CopiedText | undefined;
  selectTarget(): HTMLElement | null;
  complete: boolean;
  actions: CopyActions;
  onRegenerate(): void;
  onBranch(): void;
}

/** The menu of an answer. */
export function assistantTurnMenuItems(options: TurnMenuOptions): ContextMenuItem[] {
  const { t, answer, selectTarget, complete, actions, onRegenerate, onBranch } = options;
  const items: ContextMenuItem[] = [];
  if (answer) {
    items.push(
      {
        id: 'copy',
        label: t('chat.copy'),
        onSelect: (selection) => void actions.copyText(answer, selection),
      },
      {
        id: 'select-text',
        label: t('chat.selectMessageText'),
        onSelect: () => actions.selectText(selectTarget()),
      },
    );
  }
  if (complete) {
    items.push(
      { id: 'regenerate', label: t('chat.retry'), separatorBefore: true, onSelect: onRegenerate },
      { id: 'branch', label: t('chat.forkResponse'), onSelect: onBranch },
    );
  }
  return items;
}
