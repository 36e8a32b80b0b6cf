import type { Translation } from '#renderer/foundation';
import type { ContextMenuItem } from '#renderer/kit';
import type { CopyActions } from '../context-menu.tsx';
import type { CopiedText } from './copied-text.ts';

export interface ShownRevision {
  count: number;
  active: number;
}

export interface MessageMenuOptions extends Pick<Translation, 't'> {
  /** The text to copy; nothing for a message without one. */
  text: CopiedText | undefined;
  selectTarget(): HTMLElement | null;
  editable: boolean;
  running: boolean;
  revision: ShownRevision | null;
  actions: CopyActions;
  onEdit(): void;
  onDelete(): void;
  onActivateRevision(revision: number): void;
}

/** The menu of one message of the user. */
export function messageMenuItems(options: MessageMenuOptions): ContextMenuItem[] {
  const { t, text, selectTarget, editable, running, revision, actions } = options;
  const { onEdit, onDelete, onActivateRevision } = options;
  const items: ContextMenuItem[] = [];
  if (text) {
    items.push(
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
    );
  }
  if (editable) {
    items.push({
      id: 'edit',
      label: t('chat.editMessage'),
      disabled: running,
      separatorBefore: true,
      onSelect: onEdit,
    });
  }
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
