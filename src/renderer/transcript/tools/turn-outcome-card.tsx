/*
 * Draws a card for a failed turn with its number of steps and a button that sends a prompt to go
 * on. It takes the messages behind the user's last one and stays away if one of them has an error
 * of its own, or if the turn has neither a tool step nor any text.
 */
import { useTranslator } from '#renderer/foundation';
import { Button, StatusMark } from '#renderer/kit';
import { type LatestTurnResult, useAppStore } from '#renderer/store';
import { hasText, type TranscriptMessage } from '#shared/chat';

export interface TurnOutcomeCardProps {
  /** The transcript that the turn has ended. */
  messages: readonly TranscriptMessage[];
  result: LatestTurnResult | undefined;
}

/** Says that a turn has failed after it had done something, where no message of it says so. */
export function TurnOutcomeCard({ messages, result }: TurnOutcomeCardProps) {
  const { t } = useTranslator();
  if (result?.status !== 'failed') return null;
  // Messages that belong to a tool call are left out, so they neither count as steps nor hide the
  // card by their errors.
  const own = messages.filter(({ parentToolCallId }) => !parentToolCallId);
  // Without a message of the user the index is -1, and the slice begins at 0 with all messages.
  const turn = own.slice(own.findLastIndex(({ role }) => role === 'user') + 1);
  const steps = turn.filter(({ role }) => role === 'tool').length;
  const isTold = turn.some(({ error }) => error !== undefined);
  if (isTold || (steps === 0 && !turn.some(({ content }) => hasText(content)))) return null;
  const { sendPrompt } = useAppStore.getState();
  return (
    <section
      className="message-error turn-outcome-card failed"
      data-testid="turn-outcome-card"
      data-outcome="failed"
      role="status"
    >
      <p className="message-error-title">
        <StatusMark status="failed" label={t('chat.toolFailed')} />
        <strong>{t('chat.resultNeedsAttention')}</strong>
      </p>
      <p>{t('chat.resultFailedBody')}</p>
      {steps > 0 && <p className="turn-outcome-steps">{t('chat.resultSteps', { count: steps })}</p>}
      <div className="message-error-actions">
        <Button size="sm" onClick={() => sendPrompt(t('chat.continueUnfinishedTaskPrompt'))}>
          {t('chat.resultContinue')}
        </Button>
      </div>
    </section>
  );
}
