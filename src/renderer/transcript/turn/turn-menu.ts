import type { ContextMenuItem } from '#renderer/kit';
import { type CopyItemsOptions, copyItems } from '../context-menu.tsx';

export interface TurnMenuOptions extends CopyItemsOptions {
  complete: boolean;
  /** Whether answers of this session can be asked for anew. */
  canRetry: boolean;
  /** A plan waits for the user: no answer before it may change. */
  awaitsDecision: boolean;
  onRegenerate(): void;
  onBranch(): void;
}

/** The menu of an answer. */
export function assistantTurnMenuItems(options: TurnMenuOptions): ContextMenuItem[] {
  const { t, complete, canRetry, awaitsDecision, onRegenerate, onBranch } = options;
  const items = copyItems(options);
  if (complete && canRetry) {
    items.push({
      id: 'regenerate',
      label: t('chat.retry'),
      disabled: awaitsDecision,
      separatorBefore: true,
      onSelect: onRegenerate,
    });
  }
  if (complete) {
    const label = t('chat.forkResponse');
    items.push({ id: 'branch', label, separatorBefore: !canRetry, onSelect: onBranch });
  }
  return items;
}
