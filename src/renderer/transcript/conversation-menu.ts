/*
 * Builds the text and the menu entries for a conversation as a whole. The menu only wires up
 * callbacks from its caller, which decides what copying and scrolling do.
 */
import type { Translation } from '#renderer/foundation';
import type { ContextMenuItem } from '#renderer/kit';
import { hasText, type TranscriptMessage } from '#shared/chat';
import type { CopyActions } from './context-menu.tsx';

/** A conversation as plain text, each message under its speaker. */
export function formatConversationText(
  messages: readonly TranscriptMessage[],
  speakers: { user: string; assistant: string },
): string {
  // Tool messages and those without text are dropped. "Hi " from the user, a tool result and
  // "Hello" from the assistant become "You:\nHi\n\nAssistant:\nHello", if the speakers are named
  // You and Assistant.
  return messages
    .flatMap(({ role, content }) =>
      role !== 'tool' && hasText(content) ? [`${speakers[role]}:\n${content.trim()}`] : [],
    )
    .join('\n\n');
}

export interface ConversationMenuOptions {
  /**
   * False greys out the copy entry but keeps it in its place.
   */
  canCopy: boolean;
  onCopyConversation(): void;
  content: HTMLElement | null;
  actions: CopyActions;
  onScrollToTop(): void;
  onReturnToLatest(): void;
}

/** The menu of a conversation as a whole. */
export function conversationMenuItems(
  { t }: Pick<Translation, 't'>,
  options: ConversationMenuOptions,
): ContextMenuItem[] {
  const { canCopy, onCopyConversation, content, actions } = options;
  const { onScrollToTop, onReturnToLatest } = options;
  return [
    {
      id: 'copy-conversation',
      label: t('chat.copyConversation'),
      disabled: !canCopy,
      onSelect: onCopyConversation,
    },
    {
      id: 'select-conversation',
      label: t('chat.selectConversationText'),
      separatorBefore: true,
      // The element is the one given when the menu was built. Null is allowed: selectText then
      // does nothing.
      onSelect: () => actions.selectText(content),
    },
    {
      id: 'scroll-top',
      label: t('chat.scrollToTop'),
      separatorBefore: true,
      onSelect: onScrollToTop,
    },
    { id: 'scroll-bottom', label: t('chat.scrollToBottom'), onSelect: onReturnToLatest },
  ];
}
