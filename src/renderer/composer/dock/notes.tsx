import './notes.css';
import { useTranslator } from '#renderer/foundation';
import { Button, CloseIcon, FolderIcon, StatusMark, TooltipButton } from '#renderer/kit';
import { draftKey } from '#renderer/store';
import {
  dismissDroppedFolders,
  insertDroppedFolders,
  openDroppedFolders,
  useDroppedFolders,
} from '../attachments/dropped-items.ts';
import { dismissEnhancementError, useEnhancement } from '../sending/enhancement.ts';
import { useIsWaitingDraft } from '../sending/submit.ts';
import { useBlockedReason } from '../state/blocked-reason.ts';
import { useComposer } from '../state/composer-context.ts';

function Dismiss({ name, onClick }: { name: string; onClick(): void }) {
  return (
    <TooltipButton className="icon-btn" tooltip={name} onClick={onClick}>
      <CloseIcon size={14} />
    </TooltipButton>
  );
}

/** Folders can be meant in two ways. */
function DroppedFolders({ draftKey: key }: { draftKey: string }) {
  const { t } = useTranslator();
  const { folders } = useDroppedFolders();
  if (folders.length === 0) return null;
  return (
    <div className="composer-note" role="status">
      <FolderIcon />
      <p>{t('project.droppedFolder')}</p>
      <Button size="sm" data-action="open-dropped-folder-project" onClick={openDroppedFolders}>
        {t('project.openAsProject')}
      </Button>
      <Button
        size="sm"
        data-action="reference-dropped-folder"
        onClick={() => insertDroppedFolders(key)}
      >
        {t('project.referenceFolder')}
      </Button>
      <Dismiss name={t('nav.dismissFolderDrop')} onClick={dismissDroppedFolders} />
    </div>
  );
}

/** Notes about the draft and about what was done with it. */
export function ComposerNotes() {
  const { t } = useTranslator();
  const { session, block } = useComposer();
  const key = draftKey(session?.id);
  const reason = useBlockedReason();
  const isWaiting = useIsWaitingDraft(key);
  const { error } = useEnhancement(key);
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
      {error && (
        <div className="composer-note" role="alert">
          <StatusMark status="failed" label={t('chat.toolFailed')} />
          <p>
            {t('common.labelled', { label: t('chat.enhancementFailed'), value: error.message })}
          </p>
          {error.code && <code>{error.code}</code>}
          <Dismiss
            name={t('chat.dismissEnhancementError')}
            onClick={() => dismissEnhancementError(key)}
          />
        </div>
      )}
      <DroppedFolders draftKey={key} />
    </>
  );
}
