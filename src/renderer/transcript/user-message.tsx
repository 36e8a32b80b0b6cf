/*
 * Draws a message of the user with its attachments and actions, and swaps its text for an editor
 * on demand. Opening the editor asks the store to prepare the message; sending hands the new text
 * back to the store and closes the editor only on success. `unsentEdits` is shared by all rows and
 * outlives them, so a row that mounts anew picks up a text that was not sent. While the session
 * runs, paging, editing and deleting are disabled.
 */
import './user-message.css';
import { type KeyboardEvent, memo, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronIcon,
  Chip,
  DeleteIcon,
  EditIcon,
  joinClassNames,
  ReadIcon,
  SteerIcon,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { CopyButton } from './message-meta.tsx';
import { useIsRunning } from './session.ts';

/**
 * Pages through the versions of a message, counted from 1. At 2 of 3 the buttons ask for 1 and 3;
 * at 3 of 3 the next one is disabled. A message without counts is 1 of 1 and gets no pager.
 */
function Revisions({ id, revisionCount = 1, activeRevision = 1 }: TranscriptMessage) {
  const { t } = useTranslator();
  const isRunning = useIsRunning();
  const show = (index: number) => useAppStore.getState().activateMessageRevision(id, index);
  if (revisionCount < 2) return null;
  return (
    <fieldset className="revisions tabular" aria-label={t('chat.revisions')}>
      <TooltipButton
        className="icon-btn is-back"
        tooltip={t('chat.revisionPrev')}
        disabled={isRunning || activeRevision <= 1}
        onClick={() => show(activeRevision - 1)}
      >
        <ChevronIcon size={14} />
      </TooltipButton>
      {t('chat.revisionPager', { current: activeRevision, total: revisionCount })}
      <TooltipButton
        className="icon-btn"
        tooltip={t('chat.revisionNext')}
        disabled={isRunning || activeRevision >= revisionCount}
        onClick={() => show(activeRevision + 1)}
      >
        <ChevronIcon size={14} />
      </TooltipButton>
    </fieldset>
  );
}

/**
 * Messages as they were rewritten and could not be sent. A message leaves the screen while it is
 * sent anew, so its editor cannot keep them itself.
 */
const unsentEdits = new Map<string, TranscriptMessage>();

function Editor({ message, onClose }: { message: TranscriptMessage; onClose(): void }) {
  const { t } = useTranslator();
  const [text, setText] = useState(message.content);
  const [isBusy, setBusy] = useState(false);
  const field = useRef<HTMLTextAreaElement>(null);
  // Runs once, on mount, and puts the caret behind the text. With `text` as a dependency, each
  // keystroke would throw the caret to the end.
  useEffect(() => {
    const { length } = field.current?.value ?? '';
    field.current?.focus();
    field.current?.setSelectionRange(length, length);
  }, []);
  const send = async () => {
    setBusy(true);
    // Has to come before the await: the row may be unmounted during it, and the next one reads the
    // map only when it mounts. If sending fails, the entry stays and the editor opens again with
    // this text.
    unsentEdits.set(message.id, { ...message, content: text });
    const isSent = await useAppStore.getState().editUserMessage(message.id, text);
    setBusy(false);
    // `onClose` also drops the entry from `unsentEdits`, which works even when this row has left
    // the screen meanwhile.
    if (isSent) onClose();
  };
  const handleKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') onClose();
    // Shift+Enter stays a line break, and an Enter that confirms a word in an input method does
    // not send.
    const isSend = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
    // Returns before `preventDefault`, so other keys, and Enter in a blank text, keep their usual
    // effect.
    if (!isSend || !text.trim()) return;
    event.preventDefault();
    void send();
  };
  return (
    <div className="message-editor">
      <textarea
        ref={field}
        aria-label={t('chat.editMessage')}
        rows={Math.min(12, text.split('\n').length + 1)}
        value={text}
        disabled={isBusy}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={handleKey}
      />
      <footer>
        <Button size="sm" variant="ghost" onClick={onClose}>
          {t('chat.cancelEdit')}
        </Button>
        <Button size="sm" variant="primary" busy={isBusy} disabled={!text.trim()} onClick={send}>
          {t('chat.send')}
        </Button>
      </footer>
    </div>
  );
}

export const UserMessage = memo(function UserMessage({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  // The initializer runs on mount only; a kept edit opens the editor right away.
  const [edited, setEdited] = useState(() => unsentEdits.get(message.id));
  const isRunning = useIsRunning();
  const { id, content, attachments = [], steering, sessionMessage } = message;
  // Reads the actions without subscribing, so changes in the store do not render the row again
  // through this line.
  const { prepareUserMessageEdit, deleteMessage } = useAppStore.getState();
  // The editor starts from the message that the store returns, not from the prop. With null, the
  // row goes on showing plain text.
  const edit = async () => setEdited((await prepareUserMessageEdit(id)) ?? undefined);
  const close = () => {
    unsentEdits.delete(id);
    setEdited(undefined);
  };
  return (
    <article
      className={joinClassNames('message-row user', steering && 'steering')}
      aria-label={t('chat.userMessage')}
      data-message={id}
    >
      {steering && <SteerIcon size={14} className="steering-mark" />}
      {sessionMessage && <p className="message-origin">{sessionMessage.sourceTitle}</p>}
      {edited ? (
        <Editor message={edited} onClose={close} />
      ) : (
        <p className="user-text">{content}</p>
      )}
      {attachments.length > 0 && (
        <p className="message-attachments">
          {attachments.map(({ ref, name }) => (
            <Chip key={ref} icon={ReadIcon} title={ref}>
              {name}
            </Chip>
          ))}
        </p>
      )}
      {!edited && (
        <footer className="message-actions">
          <Revisions {...message} />
          <CopyButton text={content} label={t('chat.copy')} />
          {!sessionMessage && (
            <TooltipButton
              className="icon-btn"
              tooltip={t('chat.editMessage')}
              disabled={isRunning}
              onClick={edit}
            >
              <EditIcon size={14} />
            </TooltipButton>
          )}
          <TooltipButton
            className="icon-btn"
            tooltip={t('chat.deleteMessage')}
            disabled={isRunning}
            onClick={() => deleteMessage(id)}
          >
            <DeleteIcon size={14} />
          </TooltipButton>
        </footer>
      )}
    </article>
  );
});
