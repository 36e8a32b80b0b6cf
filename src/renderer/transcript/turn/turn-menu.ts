import type { ContextMenuItem } from '#renderer/kit';
import { type CopyItemsOptions, copyItems } from '../context-menu.tsx';

export interface TurnMenuOptions extends CopyItemsOptions {
  complete: boolean;
  /** Whether the answer can be asked for anew. */
  canRetry: boolean;
  onRegenerate(): void;
  onBranch(): void;
}

/** The menu of an answer. */
export function assistantTurnMenuItems(options: TurnMenuOptions): ContextMenuItem[] {
  const { t, complete, canRetry, onRegenerate, onBranch } = options;
  const items = copyItems(options);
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
