/*
 * Builds the context menu of a message as a plain list: first the items for copying, then editing,
 * stepping through revisions, and deleting. It holds no state; the caller decides what is allowed
 * and passes the callbacks.
 */
import type { ContextMenuItem } from '#renderer/kit';
import { type CopyItemsOptions, copyItems } from '../context-menu.tsx';

/**
 * Revisions count from 1, so `active` runs from 1 to `count`.
 */
export interface ShownRevision {
  count: number;
  active: number;
}

export interface MessageMenuOptions extends CopyItemsOptions {
  editable: boolean;
  /** Nothing may change now: a turn runs, or a plan waits for the user. */
  running: boolean;
  revision: ShownRevision | null;
  onEdit(): void;
  onDelete(): void;
  onActivateRevision(revision: number): void;
}

/** The menu of one message of the user. */
export function messageMenuItems(options: MessageMenuOptions): ContextMenuItem[] {
  const { t, editable, running, revision } = options;
  const { onEdit, onDelete, onActivateRevision } = options;
  const items = copyItems(options);
  if (editable) {
    items.push({
      id: 'edit',
      label: t('chat.editMessage'),
      disabled: running,
      separatorBefore: true,
      onSelect: onEdit,
    });
  }
  // The ends are disabled, so a callback never gets a number out of range: with 3 revisions and
  // the third active, only "previous" works, and it asks for 2.
  if (revision) {
    const { active, count } = revision;
    items.push(
      {
        id: 'revision-previous',
        label: t('chat.revisionPrev'),
        disabled: running || active <= 1,
        separatorBefore: true,
        onSelect: () => onActivateRevision(active - 1),
      },
      {
        id: 'revision-next',
        label: t('chat.revisionNext'),
        disabled: running || active >= count,
        onSelect: () => onActivateRevision(active + 1),
      },
    );
  }
  // Asked a second time, so that deleting comes last, below the revisions.
  if (editable) {
    items.push({
      id: 'delete',
      label: t('chat.deleteMessage'),
      danger: true,
      disabled: running,
      separatorBefore: true,
      onSelect: onDelete,
    });
  }
  return items;
}
