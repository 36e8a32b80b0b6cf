/*
 * Holds which sidebar menu is open and where, and draws its items for a session, a selection, a
 * project or a section. `toggle` stores target and point, `SidebarMenu` picks the items, and each
 * item's action is wrapped so that the menu closes before it runs. Actions go to the store or the
 * session commands, or leave a question to a dialog through `onDialog`. Errors from any of them
 * end in a toast.
 */
import { type MouseEvent, type ReactNode, useRef, useState } from 'react';
import {
  deleteProject,
  focusComposer,
  ProjectMenuItems,
  runMenuCommand,
  showErrorToast,
} from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  ArchiveIcon,
  BranchIcon,
  ConfirmMenuItem,
  CopyIcon,
  DeleteIcon,
  EditIcon,
  FolderIcon,
  joinClassNames,
  MenuItem,
  MenuSeparator,
  OpenFolderIcon,
  PinIcon,
  PlusIcon,
  PointMenu,
  RestoreIcon,
  UnpinIcon,
} from '#renderer/kit';
import {
  isKeptHere,
  isSessionRunning,
  runningIdsOf,
  type SessionRow,
  useAppStore,
} from '#renderer/store';
import { keepingFocus } from './keep-focus.ts';
import {
  archiveProject,
  archiveSession,
  archiveSessions,
  deleteSession,
  deleteSessions,
  isReadOnly,
  startSession,
} from './session-actions.ts';
import type { SidebarProjectGroup } from './session-tree.ts';
import type { MenuTarget } from './sidebar-context.ts';

/**
 * Calling it gives the state of that moment, without a subscription, so handlers that run later do
 * not work on old values.
 */
const store = useAppStore.getState;

/**
 * The point is in window coordinates, like `clientX` and `clientY`.
 */
interface OpenMenu {
  target: MenuTarget;
  point: { x: number; y: number };
}

/**
 * Tells targets apart by id, project key or section kind rather than by object, since rows may be
 * replaced while a menu is open.
 */
const keyOf = (target: MenuTarget) => {
  if (target.kind === 'session') return target.session.id;
  return target.kind === 'project' ? target.group.key : target.kind;
};

/** The one menu of the sidebar: behind buttons, the right mouse button, and the menu key. */
export function useSidebarMenu() {
  const [menu, setMenu] = useState<OpenMenu>();
  // A ref, because `toggle` must see the value at once and a change of it needs no drawing.
  const closedByPress = useRef<string>(undefined);

  const close = () => {
    // The press on its own button closes it, too, before the button hears of it.
    closedByPress.current = menu && keyOf(menu.target);
    const forget = () => (closedByPress.current = undefined);
    // Capturing on the window comes before handlers further in, so the next press clears the note
    // even if one of them stops the event.
    window.addEventListener('mousedown', forget, { once: true, capture: true });
    setMenu(undefined);
  };
  // Serves both the click on a menu button and the context menu of a row. It only opens or moves
  // the menu; closing is left to `close`.
  const toggle = (event: MouseEvent<HTMLElement>, target: MenuTarget) => {
    event.preventDefault();
    // Keeps elements around this one from opening a menu of their own for the same event.
    event.stopPropagation();
    const isPress = event.type === 'click';
    // `detail` counts clicks and is 0 for a click made by the keyboard, which therefore opens the
    // menu even when the note still names its target.
    const isByPointer = event.detail > 0;
    // With the menu of `a` open, a press on its button closes it and notes `a`; the click that
    // follows would open it again without this line.
    if (isPress && isByPointer && closedByPress.current === keyOf(target)) return;
    const row = event.currentTarget;
    // On a click the current target is the button itself; on a context menu it is the row, whose
    // button is looked up.
    const button = isPress ? row : row.querySelector<HTMLElement>('[aria-haspopup="menu"]');
    const stand = (button ?? row).getBoundingClientRect();
    // A context menu asked for by key may carry no position. At 0, 0 the menu goes to the button
    // instead.
    const isAtPointer = !isPress && (event.clientX !== 0 || event.clientY !== 0);
    // A menu gives the focus back to what had it before.
    button?.focus({ preventScroll: true });
    // A pointer at 100, 200 gives 104, 204; a button whose right edge is at 240 and bottom at 60
    // gives 244, 64.
    setMenu({
      target,
      point: isAtPointer
        ? { x: event.clientX + 4, y: event.clientY + 4 }
        : { x: stand.right + 4, y: stand.bottom + 4 },
    });
  };
  return { menu, toggle, close };
}

/** The questions that menus leave to a dialog. */
export type SidebarDialog =
  | { kind: 'rename'; session: SessionRow }
  | { kind: 'archive'; sessions: readonly SessionRow[] }
  | { kind: 'edit-project' | 'archive-project' | 'delete-project'; group: SidebarProjectGroup };

export interface SidebarMenuProps {
  menu: OpenMenu;
  selected: ReadonlySet<string>;
  onClose(): void;
  onClearSelection(): void;
  onDialog(dialog: SidebarDialog): void;
}

/** Closes the menu, then does it. */
type Act = (run: () => unknown) => () => void;

export function SidebarMenu(props: SidebarMenuProps) {
  const { menu, selected, onClose } = props;
  const { target, point } = menu;
  const { t } = useTranslator();
  // Closing comes first, so that a dialog or a focus change made by `run` is not followed by the
  // closing of the menu. The final `catch` shows a failed promise as a toast instead of leaving it
  // unhandled.
  const act: Act = (run) => () => {
    onClose();
    keepingFocus(keyOf(target), run).catch(showErrorToast);
  };
  let label = t('nav.sessionActions');
  let items: ReactNode;
  if (target.kind === 'session') {
    // With `a` and `b` selected, the menu of `a` acts on both, but that of `c` on `c` alone. A
    // selection of one gets the ordinary items.
    const isBatch = selected.size > 1 && selected.has(target.session.id);
    const Items = isBatch ? BatchItems : SessionItems;
    items = <Items {...props} session={target.session} act={act} />;
  } else if (target.kind === 'project') {
    label = t('project.openActions', { name: target.group.name });
    items = <ProjectItems {...props} group={target.group} act={act} />;
  } else {
    const isProjects = target.kind === 'projects';
    label = t(isProjects ? 'nav.projects' : 'nav.sessions');
    items = (
      <MenuItem
        icon={PlusIcon}
        data-action={isProjects ? 'new-project' : 'new-standalone-session'}
        onClick={act(() => (isProjects ? runMenuCommand('openProject') : startSession(null)))}
      >
        {t(isProjects ? 'nav.newProject' : 'nav.newTemporarySession')}
      </MenuItem>
    );
  }
  const isOfSection = target.kind === 'sessions' || target.kind === 'projects';
  // The key changes with the target, so React mounts a new menu instead of carrying the state of
  // the old one over.
  return (
    <PointMenu
      key={keyOf(target)}
      point={point}
      label={label}
      data-sidebar-section-menu={isOfSection ? target.kind : undefined}
      className={joinClassNames(
        'sidebar-row-menu sidebar-floating-menu',
        isOfSection && 'sidebar-section-menu',
      )}
      onClose={onClose}
    >
      {items}
    </PointMenu>
  );
}

interface SessionItemsProps extends SidebarMenuProps {
  session: SessionRow;
  act: Act;
}

function SessionItems({ session, act, onDialog }: SessionItemsProps) {
  const { t } = useTranslator();
  const { id, pinned, archived } = session;
  // Subscribed, unlike the reads in the handlers, so that forking is disabled as soon as the
  // session runs, even with the menu open.
  const isRunning = useAppStore((state) => isSessionRunning(state, id));
  const isDeveloper = useAppStore((state) => state.settings?.developerMode === true);
  // Read-only sessions can be pinned and archived here, but not renamed, forked or deleted.
  const isOwn = !isReadOnly(session);
  // Restoring needs no question, and neither does archiving a resting session; only a running one
  // goes to the dialog. The result is returned so that `act` learns of a failure.
  const archive = () => {
    if (archived) return store().restoreSession(id);
    return isRunning ? onDialog({ kind: 'archive', sessions: [session] }) : archiveSession(session);
  };
  // The composer gets the focus only once the fork is there; if it fails, the error goes to `act`.
  const fork = async () => {
    await store().forkSession(id);
    focusComposer();
  };
  // The toast waits for the clipboard, so a refused copy is not reported as done.
  const copyId = async () => {
    await navigator.clipboard.writeText(id);
    store().showToast(t('chat.copied'));
  };
  return (
    <>
      {isOwn && (
        <MenuItem
          icon={EditIcon}
          data-action="rename-session"
          onClick={act(() => onDialog({ kind: 'rename', session }))}
        >
          {t('nav.renameTask')}
        </MenuItem>
      )}
      <MenuItem
        icon={pinned ? UnpinIcon : PinIcon}
        data-action="toggle-session-pin"
        onClick={act(() => store().toggleSessionPinned(id))}
      >
        {t(pinned ? 'nav.unpinTask' : 'nav.pinTask')}
      </MenuItem>
      <MenuItem
        icon={archived ? RestoreIcon : ArchiveIcon}
        data-action="toggle-session-archive"
        onClick={act(archive)}
      >
        {t(archived ? 'nav.restoreTask' : 'nav.archiveTask')}
      </MenuItem>
      {isOwn && (
        <MenuItem
          icon={BranchIcon}
          data-action="fork-session"
          disabled={isRunning}
          onClick={act(fork)}
        >
          {t('nav.createBranch')}
        </MenuItem>
      )}
      {isDeveloper && (
        <>
          <MenuItem icon={CopyIcon} data-action="copy-conversation-id" onClick={act(copyId)}>
            {t('nav.copyConversationId')}
          </MenuItem>
          {isKeptHere(session) && (
            <MenuItem
              icon={OpenFolderIcon}
              data-action="open-session-path"
              onClick={act(() => api.openSessionScratchPath(id))}
            >
              {t('nav.openSessionPath')}
            </MenuItem>
          )}
        </>
      )}
      {isOwn && (
        <>
          <MenuSeparator />
          <ConfirmMenuItem
            icon={DeleteIcon}
            question={t('nav.deleteTaskConfirm')}
            data-action="delete-session"
            onConfirm={act(() => deleteSession(session))}
          >
            {t('nav.deleteTask')}
          </ConfirmMenuItem>
        </>
      )}
    </>
  );
}

function BatchItems({ selected, act, onDialog, onClearSelection }: SessionItemsProps) {
  const { t } = useTranslator();
  const count = selected.size;
  // Looked up on use, so ids that have left the store drop out, and the rows come in the store's
  // order, not in that of selecting.
  const chosen = () => store().sessions.filter(({ id }) => selected.has(id));
  const archive = async () => {
    const sessions = chosen();
    // If even one of them runs, the whole batch goes to the dialog, and the selection stays as it
    // is.
    if (runningIdsOf(store(), sessions).length > 0) return onDialog({ kind: 'archive', sessions });
    onClearSelection();
    await archiveSessions(sessions);
  };
  const remove = async () => {
    const sessions = chosen();
    // The rows are collected by now, so the selection can go before the deletion is waited for.
    onClearSelection();
    await deleteSessions(sessions);
  };
  return (
    <>
      <MenuItem icon={ArchiveIcon} data-action="batch-archive" onClick={act(archive)}>
        {t('nav.batchArchive', { count })}
      </MenuItem>
      <ConfirmMenuItem
        icon={DeleteIcon}
        question={t('nav.batchDeleteConfirm', { count })}
        data-action="batch-delete"
        onConfirm={act(remove)}
      >
        {t('nav.batchDelete', { count })}
      </ConfirmMenuItem>
    </>
  );
}

function ProjectItems(props: SidebarMenuProps & { group: SidebarProjectGroup; act: Act }) {
  const { group, act, onDialog } = props;
  const { t } = useTranslator();
  const { path, mark, sessions } = group;
  // A function, so that it asks at the click and not when the menu was drawn.
  const isAnyRunning = () => runningIdsOf(store(), sessions).length > 0;
  // An archived project is restored without a question. Otherwise one running session is enough to
  // bring up the dialog.
  const archive = () => {
    if (mark.archived) return store().restoreProject(path);
    return isAnyRunning() ? onDialog({ kind: 'archive-project', group }) : archiveProject(group);
  };
  const remove = () =>
    isAnyRunning() ? onDialog({ kind: 'delete-project', group }) : deleteProject(group);
  // A missing folder cannot be opened, but the other items still work. `onClose` of the project
  // items closes the project; the menu itself is closed by `act`.
  return (
    <>
      <MenuItem
        icon={FolderIcon}
        data-action="open-project-folder"
        disabled={group.isMissing}
        onClick={act(() => api.openProjectFolder(path))}
      >
        {t('project.openFolder')}
      </MenuItem>
      <MenuItem
        icon={EditIcon}
        data-action="edit-project"
        onClick={act(() => onDialog({ kind: 'edit-project', group }))}
      >
        {t('project.edit')}
      </MenuItem>
      <ProjectMenuItems
        pinned={mark.pinned === true}
        archived={mark.archived === true}
        onPin={act(() => store().toggleProjectPinned(path))}
        onArchive={act(archive)}
        onDelete={act(remove)}
        onClose={act(() => store().closeProject(path))}
      />
    </>
  );
}
