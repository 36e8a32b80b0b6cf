import { type ReactNode, useEffect, useState } from 'react';
import { showErrorToast, useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions } from '#renderer/kit';
import { isSameData, useAppStore } from '#renderer/store';
import type { TextKey } from '#shared/texts';
import { ChangedElsewhere, isConflict } from './changed-elsewhere.tsx';
import type { ProjectIndexEntry } from './project-index.ts';

/** The project that such a dialog is about. */
export type WrittenProject = Pick<ProjectIndexEntry, 'name' | 'path' | 'groupId'>;

export interface ProjectTextDialogProps<Text> {
  project: WrittenProject;
  texts: Record<'title' | 'save' | 'saving' | 'saved', TextKey>;
  /** The value until the text was read. */
  empty: Text;
  read(): Promise<Text>;
  /** Answers what is stored now. May fail with CONFLICT where that is not `known` any more. */
  save(text: Text, known: Text): Promise<Text>;
  onClose(): void;
  /** Draws the text. It can't be changed while it is read or saved. */
  children(text: Text, change: (text: Text) => void, isResting: boolean): ReactNode;
}

/** Something that is written about a project. */
export function ProjectTextDialog<Text>(props: ProjectTextDialogProps<Text>) {
  const { project, texts, read, save, onClose } = props;
  const { t } = useTranslator();
  /** The stored text; nothing while it isn't read, or can't be. */
  const [stored, setStored] = useState<Text>();
  /** The stored text that the user's changes are based on. */
  const [base, setBase] = useState<Text>();
  const [text, setText] = useState(props.empty);
  const { isBusy, run } = useTask();
  const take = (next: Text) => {
    setStored(next);
    setBase(next);
    setText(next);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once
  useEffect(() => {
    let isWanted = true;
    read().then(
      (found) => isWanted && take(found),
      (error) => isWanted && showErrorToast(error),
    );
    return () => {
      isWanted = false;
    };
  }, []);
  const isRead = stored !== undefined;
  const submit = () =>
    run(async () => {
      if (!isRead) return;
      const present = await read();
      if (!isSameData(present, stored)) return setStored(present);
      try {
        take(await save(text, stored));
        useAppStore.getState().showToast(t(texts.saved), { variant: 'success' });
      } catch (error) {
        if (!isConflict(error)) throw error;
        setStored(await read());
      }
    });
  return (
    <Dialog
      title={t(texts.title)}
      description={project.name}
      className="project-instructions-dialog"
      busy={isBusy}
      onClose={onClose}
    >
      <div className="project-text">
        {isRead && !isSameData(stored, base) && <ChangedElsewhere onLoad={() => take(stored)} />}
        {props.children(text, setText, !isRead || isBusy)}
      </div>
      <DialogActions>
        <Button variant="ghost" disabled={isBusy} onClick={onClose}>
          {t('settings.cancel')}
        </Button>
        <Button
          variant="primary"
          busy={isBusy}
          disabled={!isRead || isSameData(text, stored)}
          onClick={submit}
        >
          {t(isBusy ? texts.saving : texts.save)}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
