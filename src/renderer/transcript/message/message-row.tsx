/*
 * Renders one prompt in the transcript, with its actions as a footer and again as a context menu.
 * The row takes one of three forms: the message, an editor in its bubble, or a note that it is
 * being deleted. Which one applies comes from the store and from the draft behind
 * `useMessageEdit`, not from state in the row. One lock, set by a running turn or a pending
 * decision, holds back editing, deleting and changing the revision, while copying stays possible.
 */
import './message-row.css';
import { memo, useContext, useRef } from 'react';
import { focusComposer } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronIcon,
  DeleteIcon,
  EditIcon,
  joinClassNames,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { hasText, type TranscriptMessage } from '#shared/chat';
import { useCopyActions, useTranscriptContextMenu } from '../context-menu.tsx';
import { CopyButton, MessageTimestamp } from '../message-meta.tsx';
import { FollowContext } from '../scrolling/follow-context.ts';
import { TranscriptSession, useAwaitsDecision, useIsKeptHere } from '../session.ts';
import { readMessageText } from './copied-text.ts';
import { MessageEditor } from './message-editor.tsx';
import { messageMenuItems, type ShownRevision } from './message-menu.ts';
import { SessionMessageOrigin } from './session-message-origin.tsx';
import { useMessageEdit } from './use-message-edit.ts';
import { UserMessageContent } from './user-message-content.tsx';

/** The version that is shown, of how many; null where there is one only. */
function revisionOf({ revisionCount = 0, activeRevision }: TranscriptMessage) {
  // Without a recorded choice the latest is taken as active: a count of 3 and no active revision
  // gives 3 of 3. A missing count is read as 0 and so gives null.
  return revisionCount > 1
    ? { count: revisionCount, active: activeRevision ?? revisionCount }
    : null;
}

interface RevisionPagerProps {
  revision: ShownRevision;
  isLocked: boolean;
  onActivate(revision: number): void;
}

/**
 * Steps by one in either direction. The buttons stop at 1 and at `count`, the same limits that the
 * context menu keeps.
 */
function RevisionPager({ revision, isLocked, onActivate }: RevisionPagerProps) {
  const { t } = useTranslator();
  const { active, count } = revision;
  return (
    <fieldset className="revisions tabular" aria-label={t('chat.revisions')}>
      <TooltipButton
        className="icon-btn is-back"
        tooltip={t('chat.revisionPrev')}
        disabled={isLocked || active <= 1}
        onClick={() => onActivate(active - 1)}
      >
        <ChevronIcon size={14} />
      </TooltipButton>
      {t('chat.revisionPager', { current: active, total: count })}
      <TooltipButton
        className="icon-btn"
        tooltip={t('chat.revisionNext')}
        disabled={isLocked || active >= count}
        onClick={() => onActivate(active + 1)}
      >
        <ChevronIcon size={14} />
      </TooltipButton>
    </fieldset>
  );
}

/** Takes the place of a message that is about to be deleted, and offers the way back. */
function DeletedMessage({ sessionId }: { sessionId: string }) {
  const { t } = useTranslator();
  return (
    <div className="message-deleted" role="status">
      {t('chat.messageDeleted')}
      <Button
        size="sm"
        variant="ghost"
        autoFocus
        onClick={() => {
          // The button has the focus as soon as it appears, so one key press undoes the deletion.
          // It goes away with this note, which is why the focus is handed to the composer.
          useAppStore.getState().takeBackDeletion(sessionId);
          focusComposer();
        }}
      >
        {t('chat.undoDelete')}
      </Button>
    </div>
  );
}

export interface MessageRowProps {
  message: TranscriptMessage;
  isRunning: boolean;
}

/** A message of the user, or one that another session has sent in their place. */
export const MessageRow = memo(function MessageRow({ message, isRunning }: MessageRowProps) {
  const { t } = useTranslator();
  // The hook stands first on purpose: behind `isRunning ||` it would be skipped during a turn, and
  // React needs the same hooks on every render. The line for `isEditable` keeps that order too.
  const isLocked = useAwaitsDecision() || isRunning;
  const { id, content, createdAt, steering, sessionMessage } = message;
  const isOwn = !sessionMessage;
  // A message from another session can be copied but neither edited nor deleted.
  const isEditable = useIsKeptHere() && isOwn;
  const revision = revisionOf(message);
  const sessionId = useContext(TranscriptSession) ?? '';
  // The store holds one id for each session, so at most one message of a session shows the note.
  // Selecting a boolean keeps the other rows from rendering again when that id changes.
  const isDeleted = useAppStore((state) => state.deletedMessages[sessionId] === id);
  // A function, since the page may hold only the beginning of the text; the rest is read on
  // copying. Without text it is undefined, and the copy button is left out.
  const copied = hasText(content) ? () => readMessageText(sessionId, message) : undefined;
  // The lock goes in as `isRunning`, so `start` also does nothing while a decision is awaited,
  // even if a control were still enabled.
  const edit = useMessageEdit(message, isLocked);
  const bubble = useRef<HTMLDivElement>(null);
  const openMenu = useTranscriptContextMenu();
  const actions = useCopyActions();
  // Read without subscribing: only the actions are needed, and the row need not render again when
  // the store changes.
  const { activateMessageRevision, deleteMessageSoon } = useAppStore.getState();
  const { releaseFollow } = useContext(FollowContext);
  // Shared by the pager and the menu. Following has to be released before the new version arrives,
  // or the view could run to the end of what comes after it.
  const activate = (index: number) => {
    // What followed that version may be long. The message itself stays in view.
    releaseFollow();
    void activateMessageRevision(id, index);
  };
  // Only asks for the deletion; the row changes to the note once the store names this id as
  // deleted.
  const remove = () => void deleteMessageSoon(id);

  const label = t(isOwn ? 'chat.userMessage' : 'sessionCollaboration.agentMessage');
  return (
    <article
      className={joinClassNames(
        'message-row',
        isOwn ? 'user' : 'session-message',
        steering && 'steering',
      )}
      aria-label={label}
      data-message-id={id}
      data-minimap-id={id}
      data-row-role={isOwn ? 'user' : undefined}
      onContextMenu={(event) =>
        openMenu(event, {
          label: t('chat.messageMenu'),
          items: messageMenuItems({
            t,
            text: edit.text ?? copied,
            // Selects in the textarea while the editor is open, otherwise in the bubble. It is
            // looked up when called, as the textarea comes and goes, and gives null when the note
            // has replaced the bubble.
            selectTarget: () => bubble.current?.querySelector('textarea') ?? bubble.current,
            editable: isEditable && edit.text === undefined && !edit.isPreparing,
            running: isLocked,
            revision: edit.text === undefined ? revision : null,
            actions,
            onEdit: edit.start,
            onDelete: remove,
            onActivateRevision: activate,
          }),
        })
      }
    >
      {isDeleted ? (
        <DeletedMessage sessionId={sessionId} />
      ) : (
        <>
          {sessionMessage && <SessionMessageOrigin origin={sessionMessage} />}
          <div ref={bubble} className="message-bubble">
            {edit.text === undefined ? (
              <UserMessageContent message={message} />
            ) : (
              <MessageEditor edit={edit} hasFiles={Boolean(message.attachments?.length)} />
            )}
          </div>
          {edit.text === undefined && (copied || revision) && (
            <footer className="message-actions">
              <MessageTimestamp createdAt={createdAt} />
              {revision && (
                <RevisionPager revision={revision} isLocked={isLocked} onActivate={activate} />
              )}
              {copied && <CopyButton text={copied} label={t('chat.copy')} />}
              {isEditable && (
                <>
                  <TooltipButton
                    className="icon-btn"
                    tooltip={t('chat.editMessage')}
                    disabled={isLocked || edit.isPreparing}
                    onClick={edit.start}
                  >
                    <EditIcon size={14} />
                  </TooltipButton>
                  <TooltipButton
                    className="icon-btn danger"
                    tooltip={t('chat.deleteMessage')}
                    disabled={isLocked}
                    onClick={remove}
                  >
                    <DeleteIcon size={14} />
                  </TooltipButton>
                </>
              )}
            </footer>
          )}
        </>
      )}
    </article>
  );
});
