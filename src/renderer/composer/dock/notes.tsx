/*
 * Shows short notes above the prompt field: why a conversation is read-only, that a prompt waits
 * to be sent, that enhancing it failed, and what to do with dropped folders. Each note has its own
 * condition, so several can stand there at once. Nothing is held here: the state comes from hooks,
 * and the buttons call functions that change it at its source.
 */
import './notes.css';
import { useTranslator } from '#renderer/foundation';
import { Button, CloseIcon, FolderIcon, StatusMark, TooltipButton } from '#renderer/kit';
import { draftKey } from '#renderer/store';
import {
  dismissDroppedDirectories,
  insertDroppedDirectoryPaths,
  openDroppedFolderAsProject,
  useDroppedDirectories,
} from '../attachments/dropped-items.ts';
import { clearEnhancementError, useEnhancement } from '../sending/enhancement.ts';
import { useIsWaitingDraft } from '../sending/submit.ts';
import { useBlockedReason } from '../state/blocked-reason.ts';
import { useComposer } from '../state/composer-context.ts';

/**
 * The button has no text beside its icon, so `name` has to say what is being dismissed.
 */
function Dismiss({ name, onClick }: { name: string; onClick(): void }) {
  return (
    <TooltipButton className="icon-btn" tooltip={name} onClick={onClick}>
      <CloseIcon size={14} />
    </TooltipButton>
  );
}

/** Folders can be meant in two ways. */
function DroppedFolders({ draftKey: key }: { draftKey: string }) {
  // The prop is called `key` in here because `draftKey` is also the imported function.
  const { t } = useTranslator();
  // The folders are read without a draft key, while inserting their paths takes one: they go into
  // the draft that this note was given.
  const { droppedDirectories } = useDroppedDirectories();
  if (droppedDirectories.length === 0) return null;
  return (
    <div className="composer-note" role="status">
      <FolderIcon />
      <p>{t('project.droppedFolder')}</p>
      <Button
        size="sm"
        data-action="open-dropped-folder-project"
        onClick={openDroppedFolderAsProject}
      >
        {t('project.openAsProject')}
      </Button>
      <Button
        size="sm"
        data-action="reference-dropped-folder"
        onClick={() => insertDroppedDirectoryPaths(key)}
      >
        {t('project.referenceFolder')}
      </Button>
      <Dismiss name={t('nav.dismissFolderDrop')} onClick={dismissDroppedDirectories} />
    </div>
  );
}

/** Notes about the draft and about what was done with it. */
export function ComposerNotes() {
  const { t } = useTranslator();
  const { session, block } = useComposer();
  // The notes on waiting and enhancing are looked up by this key, so it must be the one under
  // which the field keeps its draft.
  const key = draftKey(session?.id);
  // Being a hook, it is called on each render, but its text is shown for "read-only" alone. Other
  // kinds of block draw no note here.
  const reason = useBlockedReason();
  const isWaiting = useIsWaitingDraft(key);
  const { enhancementError } = useEnhancement(key);
  // The failed enhancement is an alert, which screen readers announce at once. The other notes are
  // of role status and wait for a pause.
  return (
    <>
      {block === 'read-only' && (
        <p className="composer-note" role="status">
          {reason}
        </p>
      )}
      {isWaiting && (
        <p className="composer-note" role="status" data-send-pending>
          {t('chat.sendPending')}
        </p>
      )}
      {enhancementError && (
        <div className="composer-note" role="alert">
          <StatusMark status="failed" label={t('chat.toolFailed')} />
          <p>
            {t('common.labelled', {
              label: t('chat.enhancementFailed'),
              value: enhancementError.message,
            })}
          </p>
          {enhancementError.code && <code>{enhancementError.code}</code>}
          <Dismiss
            name={t('chat.dismissEnhancementError')}
            onClick={() => clearEnhancementError(key)}
          />
        </div>
      )}
      <DroppedFolders draftKey={key} />
    </>
  );
}
