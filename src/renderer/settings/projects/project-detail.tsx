/*
 * Shows a single project unfolded: its main actions, its folders and branch, and its sessions,
 * eight at a time. Most actions go through `run`, which turns failures into a toast. What needs a
 * dialog is handed up through `onDialog`, so the dialog is drawn outside this component. How many
 * sessions are shown is kept twice, in local state for drawing and in the parent's map for the
 * next time the detail is mounted.
 */
import { useState } from 'react';
import { ProjectMenuItems, showErrorToast } from '#renderer/commands';
import { formatRelativeTime, useTranslator } from '#renderer/foundation';
import {
  BranchIcon,
  Button,
  EditIcon,
  FolderIcon,
  keepingRow,
  MenuItem,
  MenuSeparator,
  MoreMenu,
  PlusIcon,
  TooltipButton,
} from '#renderer/kit';
import {
  displayTitle,
  folderKey,
  runningIdsOf,
  type SessionRow,
  sameFolder,
  useAppStore,
} from '#renderer/store';
import {
  closeProject,
  openProject,
  openSession,
  removeProject,
  startTask,
  toggleArchived,
} from './project-actions.ts';
import { deletedWith, type ProjectIndexEntry, shortenHomePath } from './project-index.ts';

/** How many sessions show at first, and how many each press on "more" adds. */
const PROJECT_SESSIONS_PAGE_SIZE = 8;

/**
 * `kind` tells the shapes apart: renaming concerns a session, the other kinds concern the project.
 * Once `rename` is ruled out, TypeScript knows that `entry` is there.
 */
export type ProjectDialog =
  | { kind: 'instructions' | 'memory' | 'edit' | 'delete'; entry: ProjectIndexEntry }
  | { kind: 'rename'; session: SessionRow };

interface ProjectDetailProps {
  entry: ProjectIndexEntry;
  /** By path; the detail keeps it up, so that it opens again as it was left. */
  shownSessions: Map<string, number>;
  onDialog(dialog: ProjectDialog): void;
}

/**
 * The inner async function makes a synchronous throw and a rejected promise end in the same
 * `catch`; calling `action()` directly would let the former escape. `openProject` can be called
 * without this, as it reports its own errors.
 */
const run = (action: () => unknown) => void (async () => action())().catch(showErrorToast);

/**
 * A function and not a list, because the rows in the document change with the action that it is
 * used around.
 */
const rows = () => [...document.querySelectorAll<HTMLElement>('.projects-row')];

function ActionsMenu({ entry, onDialog }: Omit<ProjectDetailProps, 'shownSessions'>) {
  const { t } = useTranslator();
  const { name, path, pinned, archived } = entry;
  const key = folderKey(path);
  // The selector answers a boolean, so the menu renders again when the answer flips and not on
  // each change to the open projects. Paths are compared by `folderKey` and not as raw strings.
  const isOpen = useAppStore(({ openProjectPaths }) =>
    openProjectPaths.some((open) => folderKey(open) === key),
  );
  // Wraps the changes that can move or remove the row in the list: pinning, archiving and
  // deleting. The row is recognised by its `data-project`, which has to equal `path` exactly.
  const keeping = (change: () => unknown) =>
    keepingRow(rows, (row) => row.dataset.project === path, change);
  // Asks through the dialog if a session that would go with the project is running, and otherwise
  // goes straight on to `removeProject`. It looks at `deletedWith(entry)` and not at all sessions,
  // since those of the project's other folders stay. The state is read at the click, so the answer
  // is current.
  const remove = () => {
    const isAnyRunning = runningIdsOf(useAppStore.getState(), deletedWith(entry)).length > 0;
    // The promise is returned so that `run` sees a failed deletion.
    return isAnyRunning ? onDialog({ kind: 'delete', entry }) : keeping(() => removeProject(entry));
  };
  return (
    <MoreMenu label={t('project.openActions', { name })}>
      {(close) => {
        // Builds a click handler that closes the menu first, so that a dialog opened by the action
        // does not compete with an open menu.
        const act = (action: () => unknown) => () => {
          close();
          run(action);
        };
        return (
          <>
            <MenuItem icon={PlusIcon} onClick={act(() => startTask(entry))}>
              {t('project.newTask')}
            </MenuItem>
            <MenuItem
              icon={EditIcon}
              onClick={act(() => onDialog({ kind: 'instructions', entry }))}
            >
              {t('project.editInstructions')}
            </MenuItem>
            <MenuItem icon={EditIcon} onClick={act(() => onDialog({ kind: 'memory', entry }))}>
              {t('project.editMemory')}
            </MenuItem>
            <MenuItem
              icon={FolderIcon}
              data-action="edit-project"
              onClick={act(() => onDialog({ kind: 'edit', entry }))}
            >
              {t('project.edit')}
            </MenuItem>
            <MenuSeparator />
            <ProjectMenuItems
              pinned={pinned}
              archived={archived}
              onPin={act(() =>
                keeping(() => useAppStore.getState().toggleProjectPinned(path, !pinned)),
              )}
              onArchive={act(() => keeping(() => toggleArchived(entry)))}
              onDelete={act(remove)}
              onClose={isOpen ? act(() => closeProject(entry)) : undefined}
            />
          </>
        );
      }}
    </MoreMenu>
  );
}

function Sessions({ entry, shownSessions, onDialog }: ProjectDetailProps) {
  const { t, language } = useTranslator();
  // After a search that hit sessions, `found` holds those alone; otherwise it is undefined and the
  // default takes all sessions. The default does not apply to an empty list.
  const { found: sessions = entry.sessions } = entry;
  // The map is read on mounting only; afterwards `limit` is what counts.
  const [limit, setLimit] = useState(shownSessions.get(entry.path) ?? PROJECT_SESSIONS_PAGE_SIZE);
  // Both writes are needed: changing the map does not cause a render, and the state is lost on
  // unmounting.
  const showUpTo = (next: number) => {
    shownSessions.set(entry.path, next);
    setLimit(next);
  };
  // Stands below the hooks, which React requires to run in the same order on each render.
  if (sessions.length === 0) return <p className="is-aside">{t('project.noSessions')}</p>;
  // Can go below zero. With 20 sessions, a limit of 8 leaves 12 hidden; the first press gives 16
  // and leaves 4, the second gives 24 and leaves -4, where `slice` simply stops at the end and the
  // button for fewer takes over. With 5 sessions it is -3, but as 5 is not above the page size,
  // neither button appears.
  const hidden = sessions.length - limit;
  return (
    <>
      <h4>{t('project.sessionsCount', { count: sessions.length })}</h4>
      <ul className="projects-sessions">
        {sessions.slice(0, limit).map((session) => {
          const { id, updatedAt, source } = session;
          // A blank title falls back to the id, so the button still has a text to press and to be
          // announced by.
          const title = session.title.trim() ? displayTitle(session.title) : id;
          const rename = t('session.renameAction', { title });
          // Sessions that the agent keeps in its own files are read only.
          const canRename = source !== 'wexa-native';
          return (
            <li
              key={id}
              onContextMenu={(event) => {
                // Keeps the native menu away on each row, also on those that cannot be renamed,
                // where nothing opens instead.
                event.preventDefault();
                if (canRename) onDialog({ kind: 'rename', session });
              }}
            >
              <button
                type="button"
                className="truncate"
                title={title}
                onClick={() => run(() => openSession(entry, id))}
              >
                {title}
              </button>
              {canRename && (
                <TooltipButton
                  className="icon-btn"
                  tooltip={rename}
                  onClick={() => onDialog({ kind: 'rename', session })}
                >
                  <EditIcon size={14} />
                </TooltipButton>
              )}
              <span className="projects-time">
                {formatRelativeTime(updatedAt, language, t('notifications.justNow'))}
              </span>
            </li>
          );
        })}
      </ul>
      {hidden > 0 && (
        <Button
          variant="ghost"
          size="sm"
          onClick={() => showUpTo(limit + PROJECT_SESSIONS_PAGE_SIZE)}
        >
          {t('project.showMoreSessions', { count: hidden })}
        </Button>
      )}
      {hidden <= 0 && sessions.length > PROJECT_SESSIONS_PAGE_SIZE && (
        <Button variant="ghost" size="sm" onClick={() => showUpTo(PROJECT_SESSIONS_PAGE_SIZE)}>
          {t('project.showFewerSessions')}
        </Button>
      )}
    </>
  );
}

/** The folders and sessions of a project, and what can be done with it. */
export function ProjectDetail(props: ProjectDetailProps) {
  const { entry } = props;
  const { path, roots, branch } = entry;
  const { t } = useTranslator();
  // Subscribes to the store, unlike `isActiveProject`, which reads it once: the button for opening
  // goes away as soon as this project becomes the active one.
  const isActive = useAppStore(({ workspace }) => sameFolder(workspace?.path, path));
  return (
    <>
      <div className="projects-actions">
        <Button variant="ghost" size="sm" onClick={() => run(() => startTask(entry))}>
          <PlusIcon size={14} />
          {t('project.newTask')}
        </Button>
        {!isActive && (
          <Button size="sm" onClick={() => void openProject(entry)}>
            {t('project.open')}
          </Button>
        )}
        <ActionsMenu {...props} />
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: folders are no fields */}
      <div role="group" className="projects-facts" aria-label={t('project.foldersLabel')}>
        {roots.map((root) => (
          <span key={root} title={root}>
            <FolderIcon size={14} />
            <bdi className="truncate">{shortenHomePath(root)}</bdi>
          </span>
        ))}
        {branch && (
          <span>
            <BranchIcon size={14} />
            <bdi className="truncate">{branch}</bdi>
          </span>
        )}
      </div>
      <Sessions {...props} />
    </>
  );
}
