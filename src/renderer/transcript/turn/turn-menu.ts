import type { Translation } from '#renderer/foundation';
import type { ContextMenuItem } from '#renderer/kit';
import type { CopyActions } from '../context-menu.tsx';
import type { CopiedText } from '../message/copied-text.ts';

export interface TurnMenuOptions extends Pick<Translation, 't'> {
  /** The agent's text; nothing where there is none. */
  answer: CopiedText | undefined;
  selectTarget(): HTMLElement | null;
  complete: boolean;
  /** Whether the answer can be asked for anew. */
  canRetry: boolean;
  actions: CopyActions;
  onRegenerate(): void;
  onBranch(): void;
}

/** The menu of an answer. */
export function assistantTurnMenuItems(options: TurnMenuOptions): ContextMenuItem[] {
  const { t, answer, selectTarget, complete, canRetry, actions, onRegenerate, onBranch } = options;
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
  if (complete && canRetry) {
    const label = t('chat.retry');
    items.push({ id: 'regenerate', label, separatorBefore: true, onSelect: onRegenerate });
  }
  if (complete) {
    const label = t('chat.forkResponse');
    items.push({ id: 'branch', label, separatorBefore: !canRetry, onSelect: onBranch });
  }
  return items;
}
