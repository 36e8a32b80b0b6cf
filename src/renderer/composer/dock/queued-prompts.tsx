/*
 * Lists the queued prompts with their state or the actions open to the user. `QueuedPrompts` draws
 * the list and marks it as resting while no run is active; each row combines the item's own state
 * with the session and the waiting approval from the composer's context. A press goes to the store
 * by the prompt's id, except for editing, where `edit` first looks at the session's draft.
 */
import './queued-prompts.css';
import { useTranslator } from '#renderer/foundation';
import {
  CloseIcon,
  DownIcon,
  EditIcon,
  QueuedIcon,
  QueuedNextIcon,
  TooltipButton,
  UpIcon,
  usePressGuard,
} from '#renderer/kit';
import {
  draftKey,
  getDraft,
  isKeptHere,
  isPendingQueuedPrompt,
  isPrioritizedQueuedPrompt,
  type QueuedPromptItem,
  queuedPromptWords,
  useAppStore,
} from '#renderer/store';
import { useComposer } from '../state/composer-context.ts';

/** Editing a queued prompt never replaces a draft that is being written. */
function edit({ id, sessionId }: QueuedPromptItem, busyText: string): void {
  const { showToast, editQueuedPrompt } = useAppStore.getState();
  const written = getDraft(draftKey(sessionId));
  // Files count as much as words: a draft with no text but one file reference still gets the
  // message. Only when both are missing, or the text is all blanks, does the prompt go to the
  // editor.
  if (written?.text.trim() || written?.fileReferences.length) showToast(busyText);
  else editQueuedPrompt(id);
}

function QueuedPrompt({ item }: { item: QueuedPromptItem }) {
  const { t } = useTranslator();
  const { approvalPending, session } = useComposer();
  // Decides whether the row has any buttons. Without it, a row still shows its text and, where
  // there is one, its state.
  const canChange = isKeptHere(session);
  const { moveQueuedPrompt, removeQueuedPrompt, sendQueuedNow } = useAppStore.getState();
  const { id } = item;
  // Pending comes before next in the state's text: a prompt that is both reads as saving, though
  // its icon is that of the next one. Either state hides the actions for moving, sending and
  // editing; removal stays, and is disabled only while pending.
  const isPending = isPendingQueuedPrompt(item);
  const isNext = isPrioritizedQueuedPrompt(item);
  // The fallback keeps a row from being blank when a prompt has no words to show. The same text
  // serves as the tooltip.
  const text = queuedPromptWords(item) || t('chat.queuedPromptEmpty');
  return (
    <li data-testid="queued-prompt" data-priority={isNext}>
      {isNext ? <QueuedNextIcon size={14} /> : <QueuedIcon size={14} />}
      <span
        className="queued-prompt-text truncate"
        onPointerEnter={({ currentTarget: line }) => {
          line.title = line.scrollWidth > line.clientWidth ? text : '';
        }}
      >
        {text}
      </span>
      {isPending || isNext ? (
        <span className="queued-prompt-state">
          {t(isPending ? 'common.saving' : 'chat.sendNowPending')}
        </span>
      ) : (
        canChange && (
          <span className="queued-prompt-actions">
            <TooltipButton
              className="icon-btn"
              tooltip={t('chat.moveQueuedPromptUp')}
              onClick={() => moveQueuedPrompt(id, 'up')}
            >
              <UpIcon size={14} />
            </TooltipButton>
            <TooltipButton
              className="icon-btn"
              tooltip={t('chat.moveQueuedPromptDown')}
              onClick={() => moveQueuedPrompt(id, 'down')}
            >
              <DownIcon size={14} />
            </TooltipButton>
            <button
              type="button"
              className="queued-prompt-send"
              disabled={approvalPending}
              onClick={() => sendQueuedNow(id)}
            >
              {t('chat.sendNow')}
            </button>
            {!item.sessionMessageId && (
              <TooltipButton
                className="icon-btn"
                tooltip={t('chat.editQueuedPrompt')}
                onClick={() => edit(item, t('chat.editQueuedPromptBusy'))}
              >
                <EditIcon size={14} />
              </TooltipButton>
            )}
          </span>
        )
      )}
      {canChange && (
        <TooltipButton
          className="icon-btn"
          tooltip={t('chat.removeQueuedPrompt')}
          disabled={isPending}
          onClick={() => removeQueuedPrompt(id)}
        >
          <CloseIcon size={14} />
        </TooltipButton>
      )}
    </li>
  );
}

/**
 * The prompts that wait for the running turn. After a restart or a failure none may run, and they wait
 * for the user: then the first shows what can be done.
 */
export function QueuedPrompts({ items }: { items: readonly QueuedPromptItem[] }) {
  const { t } = useTranslator();
  // While a run is active, `data-resting` becomes undefined and the attribute is left out;
  // otherwise it is set, so a style can go by its mere presence.
  const { runActive } = useComposer();
  // When one is sent or removed, the next takes the place of what somebody is about to press.
  const guard = usePressGuard(items.length);
  return (
    <ul
      className="queued-prompts"
      aria-label={t('chat.queuedPrompts')}
      data-resting={!runActive || undefined}
      {...guard}
    >
      {items.map((item) => (
        <QueuedPrompt key={item.id} item={item} />
      ))}
    </ul>
  );
}
