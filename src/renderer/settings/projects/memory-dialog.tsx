import { useEffect, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import {
  AddIcon,
  Button,
  CloseIcon,
  Dialog,
  DialogActions,
  Input,
  Textarea,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ProjectMemory, ProjectMemoryEntry } from '#shared/host';
import type { ProjectTextDialogProps } from './instructions-dialog.tsx';

/** What was saved as one text before there were entries opens as a single one. */
const entriesOf = ({ entries, content }: ProjectMemory): ProjectMemoryEntry[] => {
  if (entries) return entries;
  const text = content.trim();
  return text ? [{ id: 'legacy-project-memory', title: '', content: text }] : [];
};

const cleaned = (entries: readonly ProjectMemoryEntry[]) =>
  entries
    .map(({ id, title, content }) => ({ id, title: title.trim(), content: content.trim() }))
    .filter(({ content }) => content !== '');

const storageOf = ({ path, groupId }: ProjectTextDialogProps['project']) => ({
  read: () => (groupId ? api.getProjectGroupMemory(groupId) : api.getProjectMemory(path)),
  save: (entries: ProjectMemoryEntry[]) =>
    groupId ? api.saveProjectGroupMemory(groupId, entries) : api.saveProjectMemory(path, entries),
});

/** What the agent is to remember about one project. */
export function MemoryDialog({ project, onClose, onError }: ProjectTextDialogProps) {
  const { t } = useTranslator();
  const [storage] = useState(() => storageOf(project));
  /** As stored; nothing while it isn't read, or can't be. */
  const [stored, setStored] = useState<readonly ProjectMemoryEntry[]>();
  const [entries, setEntries] = useState<readonly ProjectMemoryEntry[]>([]);
  const [isSaving, setSaving] = useState(false);
  const take = ({ memory }: { memory: ProjectMemory }) => {
    setStored(entriesOf(memory));
    setEntries(entriesOf(memory));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once
  useEffect(() => {
    let isWanted = true;
    storage.read().then(
      (answer) => isWanted && take(answer),
      (error) => isWanted && onError(error),
    );
    return () => {
      isWanted = false;
    };
  }, [storage]);
  const save = async () => {
    setSaving(true);
    try {
      take(await storage.save(cleaned(entries)));
      useAppStore.getState().showToast(t('project.memorySaved'), { variant: 'success' });
    } catch (error) {
      onError(error);
    }
    setSaving(false);
  };
  const isResting = stored === undefined || isSaving;
  const change = (id: string, changes: Partial<ProjectMemoryEntry>) =>
    setEntries(entries.map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)));
  const add = (
    <Button
      variant="ghost"
      size="sm"
      disabled={isResting}
      onClick={() => setEntries([...entries, { id: crypto.randomUUID(), title: '', content: '' }])}
    >
      <AddIcon size={14} />
      {t('project.memoryAdd')}
    </Button>
  );
  return (
    <Dialog
      title={t('project.editMemory')}
      description={project.name}
      className="project-text-dialog"
      busy={isSaving}
      onClose={onClose}
    >
      <div className="project-text">
        <p className="is-aside">{t('project.memoryDescription')}</p>
        <header className="project-memory-head">
          {t('project.memoryCount', { count: entries.length })}
          {add}
        </header>
        {entries.length === 0 && stored && <p>{t('project.memoryEmpty')}</p>}
        <ol className="project-memory">
          {entries.map(({ id, title, content }) => (
            <li key={id}>
              <Input
                autoFocus={!title && !content}
                aria-label={t('project.memoryEntryTitle')}
                placeholder={t('project.memoryEntryTitle')}
                disabled={isResting}
                value={title}
                onChange={({ target }) => change(id, { title: target.value })}
              />
              <TooltipButton
                className="icon-btn"
                tooltip={t('project.memoryRemove')}
                disabled={isSaving}
                onClick={() => setEntries(entries.filter((entry) => entry.id !== id))}
              >
                <CloseIcon size={14} />
              </TooltipButton>
              <Textarea
                aria-label={t('project.memoryEntryContent')}
                placeholder={t('project.memoryEntryContent')}
                rows={3}
                disabled={isResting}
                value={content}
                onChange={({ target }) => change(id, { content: target.value })}
              />
            </li>
          ))}
        </ol>
        <p className="is-aside">{t('project.memoryHint')}</p>
      </div>
      <DialogActions>
        <Button variant="ghost" disabled={isSaving} onClick={onClose}>
          {t('settings.cancel')}
        </Button>
        <Button
          variant="primary"
          busy={isSaving}
          disabled={isResting || JSON.stringify(entries) === JSON.stringify(stored)}
          onClick={save}
        >
          {t(isSaving ? 'project.memorySaving' : 'project.memorySave')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
