/*
 * Edits what is remembered of a project as a list of titled entries. `ProjectTextDialog` is told
 * here how to read and save them, and hands the current list and a change callback to
 * `MemoryEntries`, which draws the fields and answers each edit with a new list. Reading and
 * saving both pass the host's answer through `memoryEntriesOf`, so the dialog deals with entries
 * in either case.
 */
import { api, useTranslator } from '#renderer/foundation';
import { Button, CloseIcon, Input, PlusIcon, Textarea, TooltipButton } from '#renderer/kit';
import type { ProjectMemory, ProjectMemoryEntry } from '#shared/host';
import { ProjectTextDialog, type WrittenProject } from './project-text-dialog.tsx';

const TEXTS = {
  title: 'project.editMemory',
  save: 'project.memorySave',
  saving: 'project.memorySaving',
  saved: 'project.memorySaved',
} as const;

/**
 * Readonly, so an edit has to build a new list instead of changing the one in use.
 */
type Entries = readonly ProjectMemoryEntry[];

/** A memory from before there were entries opens as a single one. */
function memoryEntriesOf({ memory: { entries, content } }: { memory: ProjectMemory }): Entries {
  // An empty list counts as present, so a memory whose entries were all removed stays empty and
  // does not fall back to `content`.
  if (entries) return entries;
  const text = content.trim();
  // The fixed id keeps the entry the same across reads. For example, `" Use tabs \n"` becomes one
  // untitled entry with the content `"Use tabs"`, and a text of blanks alone becomes no entry.
  return text ? [{ id: 'legacy-project-memory', title: '', content: text }] : [];
}

/** The title is the first, short field, so many write there what is to be remembered. */
const cleanMemoryEntries = (entries: Entries) =>
  entries
    .map(({ id, title, content }) => ({ id, title: title.trim(), content: content.trim() }))
    .map((entry) => (entry.content ? entry : { ...entry, title: '', content: entry.title }))
    .filter(({ content }) => content !== '');

/**
 * A group id takes precedence over the path, for reading and saving alike; both must go to the
 * same place.
 */
const storageOf = ({ path, groupId }: WrittenProject) => ({
  read: async () =>
    memoryEntriesOf(
      await (groupId ? api.getProjectGroupMemory(groupId) : api.getProjectMemory(path)),
    ),
  // Entries are cleaned on the way out and not while typing, so fields don't change under the
  // cursor. The title `" Uses tabs "` with blank content is saved as untitled with the content
  // `"Uses tabs"`; an entry with both blank is dropped. The result is what the host answers, not
  // what was sent.
  save: async (entries: Entries) =>
    memoryEntriesOf(
      await (groupId
        ? api.saveProjectGroupMemory(groupId, cleanMemoryEntries(entries))
        : api.saveProjectMemory(path, cleanMemoryEntries(entries))),
    ),
});

/** Edits the agent's memory of a project. */
export function ProjectMemoryDialog(props: { project: WrittenProject; onClose(): void }) {
  return (
    <ProjectTextDialog<Entries> {...props} {...storageOf(props.project)} texts={TEXTS} empty={[]}>
      {(entries, change, isResting) => (
        <MemoryEntries entries={entries} isResting={isResting} onChange={change} />
      )}
    </ProjectTextDialog>
  );
}

interface MemoryEntriesProps {
  entries: Entries;
  /**
   * While set, fields and buttons are disabled, and an empty list is not announced as empty.
   */
  isResting: boolean;
  onChange(entries: Entries): void;
}

/**
 * Keeps no state of its own: what it shows is `entries`, and each edit goes up through `onChange`.
 * A new entry mounts with both fields blank, which puts the focus on its title. Since the id is
 * the key, the row stays mounted while it is edited, and clearing both fields later does not move
 * the focus.
 */
function MemoryEntries({ entries, isResting, onChange }: MemoryEntriesProps) {
  const { t } = useTranslator();
  // Copies the entry with this id and passes the others on as they are. Ids have to be unique, or
  // two entries would change together.
  const change = (id: string, changes: Partial<ProjectMemoryEntry>) =>
    onChange(entries.map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)));
  // The id is needed at once, as the React key and as the handle for changing and removing. An
  // entry left blank drops out on saving.
  const add = () => onChange([...entries, { id: crypto.randomUUID(), title: '', content: '' }]);
  return (
    <>
      <p className="is-aside">{t('project.memoryDescription')}</p>
      <header className="project-memory-head">
        {t('project.memoryCount', { count: entries.length })}
        <Button variant="ghost" size="sm" disabled={isResting} onClick={add}>
          <PlusIcon size={14} />
          {t('project.memoryAdd')}
        </Button>
      </header>
      {entries.length === 0 && !isResting && <p>{t('project.memoryEmpty')}</p>}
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
              disabled={isResting}
              onClick={() => onChange(entries.filter((entry) => entry.id !== id))}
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
    </>
  );
}
