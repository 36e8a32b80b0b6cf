/*
 * Shows the project's name as a button and opens a popup behind it, which holds either a
 * searchable list of projects or a form for cloning one. The single `view` value decides both
 * whether the popup is open and which of the two it holds. A choice from the list and a finished
 * clone both lead to `startIn`, which makes a new session in that project and moves the unsent
 * draft over to it. Both run through `useTask`, whose `isBusy` disables the menu rows meanwhile.
 */
import './project-switcher.css';
import { type KeyboardEvent, useState } from 'react';
import { runMenuCommand, useProjects, useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  BranchIcon,
  FolderIcon,
  ListboxPopup,
  MenuItem,
  MenuSeparator,
  OpenFolderIcon,
  SearchField,
  TooltipButton,
} from '#renderer/kit';
import {
  changeDraft,
  deleteDraft,
  draftKey,
  filterProjects,
  folderKey,
  getDraft,
  isEmptyDraft,
  isImageReference,
  putBeforeDraft,
  sameFolder,
  useAppStore,
} from '#renderer/store';
import { isAbsolutePath } from '#shared/composer';
import { attachCopies } from '../attachments/attach.ts';
import { leaveProject } from '../editor/file-actions.ts';
import { useLitRow } from '../menus/lit-row.ts';
import { projectOfPrompt } from '../references.ts';
import { CloneForm } from './clone-form.tsx';

interface ProjectListProps {
  currentKey: string | undefined;
  isBusy: boolean;
  onChoose(path: string): void;
  onClone(): void;
  onOpen(): void;
}

function ProjectList({ currentKey, isBusy, onChoose, onClone, onOpen }: ProjectListProps) {
  const { t } = useTranslator();
  const [query, setQuery] = useState('');
  const projects = filterProjects(useProjects(), query);
  // This is -1 when the search has filtered the current project out, or when there is none.
  const current = projects.findIndex(({ key }) => key === currentKey);
  // The first lit row is the current project, else the top one. With three matches `Math.min(0,
  // 2)` gives 0, and with none `Math.min(0, -1)` gives -1, so that no row is lit. The joined keys
  // make a string that stays equal between renders as long as the same rows stand in the same
  // order.
  const { lit, activeDescendant, rowProps, moveByKey } = useLitRow({
    id: 'home-project-switcher',
    count: projects.length,
    first: current < 0 ? Math.min(0, projects.length - 1) : current,
    list: projects.map(({ key }) => key).join('\n'),
  });
  const handleKey = (event: KeyboardEvent) => {
    // An Enter that confirms an input method's composition must not choose a project; key code 229
    // marks such keys where `isComposing` is not set. `moveByKey` comes next and ends the handling
    // when it has used the key itself.
    if (event.nativeEvent.isComposing || event.keyCode === 229 || moveByKey(event)) return;
    const project = projects[lit];
    if (event.key !== 'Enter' || !project) return;
    event.preventDefault();
    // A held Enter repeats. The repeats are still swallowed above, but do not choose again.
    if (!event.repeat) onChoose(project.path);
  };
  return (
    <>
      <SearchField
        isBare
        autoFocus
        placeholder={t('project.searchPlaceholder')}
        aria-activedescendant={activeDescendant}
        value={query}
        onChange={setQuery}
        onKeyDown={handleKey}
      />
      {projects.length === 0 && <p className="menu-note">{t('project.noSearchResults')}</p>}
      <div className="project-switcher-list" role="presentation">
        {projects.map(({ key, path, name }, index) => (
          <MenuItem
            key={key}
            {...rowProps(index)}
            data-switcher-index={index}
            icon={FolderIcon}
            checked={key === currentKey}
            title={path}
            disabled={isBusy}
            onClick={() => onChoose(path)}
          >
            {name}
          </MenuItem>
        ))}
      </div>
      <MenuSeparator />
      <MenuItem icon={BranchIcon} disabled={isBusy} onClick={onClone}>
        {t('project.clone')}
      </MenuItem>
      <MenuItem icon={OpenFolderIcon} disabled={isBusy} onClick={onOpen}>
        {t('project.open')}
      </MenuItem>
    </>
  );
}

/** Starts a new task in another project, and takes along what was written for it. */
async function startIn(projectPath: string): Promise<void> {
  // Kept from before the switch, because both the key of the old draft and the project of its
  // prompt are read from this state.
  const before = useAppStore.getState();
  const from = draftKey(before.activeSessionId);
  await useAppStore.getState().newSession({ projectPath });
  // The state is read anew, since `before` is a snapshot that still names the old session.
  const { sessions, activeSessionId } = useAppStore.getState();
  const session = sessions.find(({ id }) => id === activeSessionId);
  // Read after the wait, so that what was typed under the old key in the meantime comes along.
  const draft = getDraft(from);
  // The draft stays where it is unless the active session is a different one and lies in the
  // wanted folder. That covers a session that was not made, and a user who went elsewhere during
  // the wait.
  if (!session || session.id === from || !sameFolder(session.projectPath, projectPath)) return;
  if (isEmptyDraft(draft)) return;
  // The draft is already in hand and known to have content, so its old entry can go.
  deleteDraft(from);
  // The pictures lie in the folder of the other session.
  const images = draft.fileReferences.filter(
    (file) => isImageReference(file) && isAbsolutePath(file.path),
  );
  // The other references move with the draft. The pictures are left out here, because
  // `attachCopies` adds them to the new session at the end.
  const fileReferences = draft.fileReferences.filter((file) => !images.includes(file));
  putBeforeDraft(session.id, { ...draft, fileReferences });
  // Takes the old state on purpose: by now the store has the new session active.
  changeDraft(session.id, { workspacePath: projectOfPrompt(before) });
  leaveProject(session.id, session.projectPath);
  await attachCopies(session.id, images);
}

/** The project's name in the heading. Behind it are the others, and ways to get new ones. */
export function HomeProjectSwitcher({ name, path }: { name: string; path: string | null }) {
  const { t } = useTranslator();
  const activePath = useAppStore((state) => state.activeProjectPath);
  // With `||` an empty active path falls back to `path` as well, which `??` would not do.
  const currentKey = folderKey(activePath || path);
  // Undefined means that the popup is closed.
  const [view, setView] = useState<'list' | 'clone'>();
  const { isBusy, run } = useTask();
  const close = () => setView(undefined);

  const choose = (chosen: string) => {
    close();
    const key = folderKey(chosen);
    // Choosing the project that is already current only closes the popup.
    if (key && key !== currentKey) void run(() => startIn(chosen));
  };
  const clone = (url: string) =>
    run(async () => {
      // The workspace is read before the clone starts, so the folder is compared below with the
      // one that was open then. If they are the same, no new session is made.
      const { workspace, cloneProject } = useAppStore.getState();
      const cloned = await cloneProject(url);
      // A clone that was cancelled, or that the user has left, keeps its address for another try.
      if (!cloned) return;
      close();
      if (!sameFolder(cloned.path, workspace?.path)) await startIn(cloned.path);
    });
  return (
    <ListboxPopup
      // The clone form stays open while its folder is chosen in another window.
      role={view === 'clone' ? 'dialog' : 'menu'}
      initialFocus="input"
      label={t('project.switchProject')}
      menuClassName="project-switcher-menu"
      open={view !== undefined}
      onClose={close}
      trigger={(ref) => (
        <TooltipButton
          ref={ref}
          className="project-underline"
          data-testid="home-project-switcher"
          tooltip={path ?? t('project.switchProject')}
          // It stands in the middle of a heading, which is read as one sentence.
          ariaLabel={name}
          aria-description={t('project.switchProject')}
          aria-haspopup="menu"
          aria-expanded={view !== undefined}
          disabled={isBusy && !view}
          onClick={() => setView(view ? undefined : 'list')}
        >
          {name}
        </TooltipButton>
      )}
    >
      {view === 'clone' ? (
        <CloneForm isBusy={isBusy} onClone={clone} onBack={() => setView('list')} />
      ) : (
        <ProjectList
          currentKey={currentKey}
          isBusy={isBusy}
          onChoose={choose}
          onClone={() => setView('clone')}
          onOpen={() => {
            close();
            void runMenuCommand('openProject');
          }}
        />
      )}
    </ListboxPopup>
  );
}
