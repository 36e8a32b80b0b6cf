/*
 * Lists the queued prompts, each with the buttons that its state allows. `Queue` tells each row
 * whether it stands at an end, and the row hands the prompt's id to the store's actions, which do
 * the moving, sending, editing and removing. Rows hold no state of their own: what they show comes
 * from the item they are given.
 */
import './queue.css';
import { useTranslator } from '#renderer/foundation';
import {
  DeleteIcon,
  DownIcon,
  EditIcon,
  joinClassNames,
  QueueIcon,
  SendNowIcon,
  TooltipButton,
  UpIcon,
} from '#renderer/kit';
import {
  draftKey,
  getDraft,
  isPendingQueuedPrompt,
  isPrioritizedQueuedPrompt,
  type QueuedPromptItem,
  useAppStore,
} from '#renderer/store';

/**
 * The ends decide which arrows a row has: of three rows the first lacks up, the last lacks down
 * and the middle has both. A single row is first and last at once and has neither.
 */
interface QueuedPromptProps {
  item: QueuedPromptItem;
  isFirst: boolean;
  isLast: boolean;
}

function QueuedPrompt({ item, isFirst, isLast }: QueuedPromptProps) {
  const { t } = useTranslator();
  const { id, content } = item;
  // Taken from the store without a subscription, so a row does not redraw for changes elsewhere in
  // the store.
  const { moveQueuedPrompt, sendQueuedNow, editQueuedPrompt, removeQueuedPrompt } =
    useAppStore.getState();
  // A pending prompt offers no buttons at all. One that is to be sent next can still be removed,
  // but no longer moved, edited or sent again.
  const isPending = isPendingQueuedPrompt(item);
  const isNext = isPrioritizedQueuedPrompt(item);
  const edit = () => {
    // Looks at the draft of the prompt's own session at the moment of the press. A draft of blanks
    // trims to '' and does not stand in the way; with any other text the user gets a message and
    // the prompt stays queued.
    const isWriting = getDraft(draftKey(item.sessionId))?.text.trim();
    if (isWriting) useAppStore.getState().showToast(t('chat.editQueuedPromptBusy'));
    else editQueuedPrompt(id);
  };
  return (
    <li
      className={joinClassNames(isNext && 'is-next')}
      title={isNext ? t('chat.sendNowPending') : undefined}
    >
      <QueueIcon size={14} />
      <span className="truncate">{content || t('chat.queuedPromptEmpty')}</span>
      {!isPending && !isNext && (
        <>
          {!isFirst && (
            <TooltipButton
              className="icon-btn"
              tooltip={t('chat.moveQueuedPromptUp')}
              onClick={() => moveQueuedPrompt(id, 'up')}
            >
              <UpIcon size={14} />
            </TooltipButton>
          )}
          {!isLast && (
            <TooltipButton
              className="icon-btn"
              tooltip={t('chat.moveQueuedPromptDown')}
              onClick={() => moveQueuedPrompt(id, 'down')}
            >
              <DownIcon size={14} />
            </TooltipButton>
          )}
          <TooltipButton
            className="icon-btn"
            tooltip={t('chat.sendNow')}
            onClick={() => sendQueuedNow(id)}
          >
            <SendNowIcon size={14} />
          </TooltipButton>
          <TooltipButton className="icon-btn" tooltip={t('chat.editQueuedPrompt')} onClick={edit}>
            <EditIcon size={14} />
          </TooltipButton>
        </>
      )}
      {!isPending && (
        <TooltipButton
          className="icon-btn"
          tooltip={t('chat.removeQueuedPrompt')}
          onClick={() => removeQueuedPrompt(id)}
        >
          <DeleteIcon size={14} />
        </TooltipButton>
      )}
    </li>
  );
}

/** The prompts that wait for the running turn. */
export function Queue({ items }: { items: readonly QueuedPromptItem[] }) {
  const { t } = useTranslator();
  return (
    <ul className="queued-prompts" aria-label={t('chat.queuedPrompts')}>
      {items.map((item, index) => (
        <QueuedPrompt
          key={item.id}
          item={item}
          isFirst={index === 0}
          isLast={index === items.length - 1}
        />
      ))}
    </ul>
  );
}
