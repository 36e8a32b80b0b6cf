/*
 * Shows a line above a message that came from another session: what kind of message it is, a
 * button that opens the source, and the id of that session.
 */
import { openSessionById, showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from '#renderer/kit';
import type { CollaborationOrigin } from '#shared/chat';
import type { TextKey } from '#shared/texts';

/**
 * Keyed by any string, so a kind without an entry is accepted and gets the general text for agent
 * messages.
 */
const KIND_TEXTS: Record<string, TextKey> = {
  task: 'sessionCollaboration.taskMessage',
  completion: 'sessionCollaboration.completionMessage',
};

/** Names the session that a message comes from, and leads there. */
export function SessionMessageOrigin({ origin }: { origin: CollaborationOrigin }) {
  const { t } = useTranslator();
  const { kind, sourceSessionId, sourceTitle } = origin;
  // `||` rather than `??`, so that an empty title also gives way to the id.
  const name = sourceTitle || sourceSessionId;
  // Opening may fail; the error then ends in a toast instead of an unhandled rejection.
  const open = () => openSessionById(sourceSessionId).catch(showErrorToast);
  return (
    <p className="message-origin" data-session-message-kind={kind}>
      <span>{t(KIND_TEXTS[kind] ?? 'sessionCollaboration.agentMessage')}</span>
      <TooltipButton
        className="message-origin-link truncate"
        tooltip={t('sessionCollaboration.openSource', { name })}
        onClick={open}
      >
        {t('sessionCollaboration.receivedFrom', { name })}
      </TooltipButton>
      <code>{sourceSessionId}</code>
    </p>
  );
}
