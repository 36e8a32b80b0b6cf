import './turn-end.css';
import { useTranslator } from '#renderer/foundation';
import { StatusMark } from '#renderer/kit';
import type { TurnEnd } from '#shared/chat';

/** Why there is no more of a turn, where its messages do not say so. */
export function TurnEndLine({ end }: { end: TurnEnd }) {
  const { t, find } = useTranslator();
  const { status, errorCode } = end;
  const texts = {
    aborted: t('chat.subagentStatus.aborted'),
    interrupted: t('sessionCollaboration.statusInterrupted'),
    error: find(`errors.${errorCode}`) ?? t('chat.responseFailed'),
  };
  return (
    <p className="turn-end">
      <span className="in-margin">
        <StatusMark status={status === 'error' ? 'failed' : 'stopped'} label={texts[status]} />
      </span>
      <span aria-hidden="true">{texts[status]}</span>
    </p>
  );
}
