/*
 * Lets the user give a session another title. The field's text is cut to the limit as it changes
 * and trimmed only on saving, when the store renames the session. The dialog closes if that
 * succeeds and otherwise stays open with the text kept.
 */
import { type FormEvent, useState } from 'react';
import { useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions, Field, Input } from '#renderer/kit';
import { type SessionRow, useAppStore } from '#renderer/store';
import { NameLength } from './name-length.tsx';

/**
 * Counted in code points, by spreading the string. The input's own maxLength would count UTF-16
 * units, in which one emoji can already take two.
 */
const MAX_SESSION_TITLE_LENGTH = 80;

export interface SessionRenameDialogProps {
  session: SessionRow;
  onClose(): void;
}

export function SessionRenameDialog({ session, onClose }: SessionRenameDialogProps) {
  const { t } = useTranslator();
  // Takes the title once, on opening; a later change of the session does not overwrite what is
  // being typed.
  const [title, setTitle] = useState(session.title);
  const { isBusy: isSaving, run } = useTask();
  const save = async (event: FormEvent) => {
    event.preventDefault();
    // Trimming here and not while typing lets the user enter a space before the next word.
    const name = title.trim();
    if (!name) return;
    // getState fetches the action at the moment of saving, without subscribing the dialog to the
    // store.
    if (await run(() => useAppStore.getState().renameSession(session.id, name))) onClose();
  };
  return (
    <Dialog
      id="session-rename-dialog"
      title={t('session.renameTitle')}
      description={t('session.renameDescription')}
      busy={isSaving}
      onClose={onClose}
    >
      <form className="dialog-form" onSubmit={save}>
        <Field
          label={t('session.renameLabel')}
          aside={<NameLength length={[...title].length} limit={MAX_SESSION_TITLE_LENGTH} />}
          note={t('session.renameHint')}
        >
          <Input
            id="session-rename-input"
            value={title}
            disabled={isSaving}
            onFocus={(event) => event.target.select()}
            onChange={({ target }) =>
              // Count characters, not code units: an emoji counts as one.
              setTitle([...target.value].slice(0, MAX_SESSION_TITLE_LENGTH).join(''))
            }
          />
        </Field>
        <DialogActions>
          <Button variant="ghost" disabled={isSaving} onClick={onClose}>
            {t('session.renameCancel')}
          </Button>
          <Button variant="primary" type="submit" busy={isSaving} disabled={!title.trim()}>
            {t(isSaving ? 'session.renameSaving' : 'session.renameSave')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
