import { useEffect, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions, Textarea } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ProjectEntry } from './project-index.ts';

export interface ProjectTextDialogProps {
  project: Pick<ProjectEntry, 'name' | 'path' | 'groupId'>;
  onClose(): void;
  onError(error: unknown): void;
}

/** A project that is more than its folder has its text at host-core; of others it is a file there. */
const storageOf = ({ path, groupId }: ProjectTextDialogProps['project']) =>
  groupId
    ? {
        place: undefined,
        read: async () => (await api.getProjectGroupInstructions(groupId)).content,
        save: async (text: string) =>
          (await api.saveProjectGroupInstructions(groupId, text)).content,
      }
    : {
        place: `${path.replace(/[\\/]$/, '')}/AGENTS.md`,
        read: async () => (await api.getAgentInstructions(path)).project?.content ?? '',
        save: async (text: string) =>
          (await api.saveAgentInstructions('project', text, path)).file.content,
      };

/** What the agent is told about one project before each of its sessions. */
export function InstructionsDialog({ project, onClose, onError }: ProjectTextDialogProps) {
  const { t } = useTranslator();
  const [storage] = useState(() => storageOf(project));
  /** As stored; nothing while it isn't read, or can't be. */
  const [stored, setStored] = useState<string>();
  const [text, setText] = useState('');
  const [isSaving, setSaving] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once
  useEffect(() => {
    let isWanted = true;
    storage.read().then(
      (content) => {
        if (!isWanted) return;
        setStored(content);
        setText(content);
      },
      (error) => isWanted && onError(error),
    );
    return () => {
      isWanted = false;
    };
  }, [storage]);
  const save = async () => {
    setSaving(true);
    try {
      setStored(await storage.save(text));
      useAppStore.getState().showToast(t('project.instructionsSaved'), { variant: 'success' });
    } catch (error) {
      onError(error);
    }
    setSaving(false);
  };
  return (
    <Dialog
      title={t('project.editInstructions')}
      description={project.name}
      className="project-text-dialog"
      busy={isSaving}
      onClose={onClose}
    >
      <div className="project-text">
        {storage.place && <bdi className="is-aside truncate">{storage.place}</bdi>}
        <Textarea
          aria-label={t('project.editInstructions')}
          spellCheck={false}
          readOnly={stored === undefined || isSaving}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </div>
      <DialogActions>
        <Button variant="ghost" disabled={isSaving} onClick={onClose}>
          {t('settings.cancel')}
        </Button>
        <Button
          variant="primary"
          busy={isSaving}
          disabled={stored === undefined || text === stored}
          onClick={save}
        >
          {t(isSaving ? 'settings.saving' : 'settings.instructionsSave')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
