import './sidebar.css';
import { type KeyboardEvent, useMemo, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import {
  runMenuCommand,
  setSidebarWidth,
  showError,
  toggleSidebar,
  useProjects,
  useWindowState,
  withShortcut,
} from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  AddIcon,
  BrandLogo,
  Button,
  CheckIcon,
  ChevronIcon,
  CollapseIcon,
  FolderIcon,
  Input,
  Menu,
  MenuItem,
  MenuSeparator,
  moveFocusByKey,
  NewTaskIcon,
  PinIcon,
  ResizeHandle,
  SearchIcon,
  SortIcon,
  TooltipButton,
} from '#renderer/kit';
import {
  DEFAULT_SIDEBAR_WIDTH,
  MAX_SIDEBAR_WIDTH,
  MIN_SIDEBAR_WIDTH,
  type SessionRow,
  useAppStore,
} from '#renderer/store';
import type { SessionSort } from '#shared/sessions';
import type { TextKey } from '#shared/texts';
import { SearchResults } from './search-results.tsx';
import { useSessionMenu } from './session-menu.tsx';
import { SessionItem } from './session-row.tsx';

const SORT_TEXTS: [SessionSort, TextKey][] = [
  ['recent', 'nav.sortRecent'],
  ['created', 'nav.sortCreated'],
  ['oldest', 'nav.sortOldest'],
  ['name', 'nav.sortName'],
];

function SortMenu() {
  const { t } = useTranslator();
  const { sort, archived } = useAppStore((state) => state.sessionView);
  const { setSessionSort, setProjectSort, setShowArchived } = useAppStore.getState();
  const label = t('nav.sortSessions');
  return (
    <Menu
      label={label}
      align="end"
      trigger={(props) => (
        <TooltipButton {...props} className="icon-btn" tooltip={label}>
          <SortIcon size={14} />
        </TooltipButton>
      )}
    >
      {(close) => (
        <>
          {SORT_TEXTS.map(([value, text]) => (
            <MenuItem
              key={value}
              checked={value === sort}
              onClick={() => {
                close();
                setSessionSort(value);
                setProjectSort(value);
              }}
            >
              {t(text)}
            </MenuItem>
          ))}
          <MenuSeparator />
          <MenuItem
            icon={archived ? CheckIcon : undefined}
            onClick={() => {
              close();
              setShowArchived(!archived);
            }}
          >
            {t(archived ? 'nav.hideArchived' : 'nav.showArchived')}
          </MenuItem>
        </>
      )}
    </Menu>
  );
}

/** The sessions of a project, or those without one, as the user has them sorted. */
function useVisibleSessions(projectPath: string | null): SessionRow[] {
  const parts = useAppStore(
    useShallow(({ sessions, sessionMeta, sessionView }) => ({
      sessions,
      sessionMeta,
      sessionView,
    })),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the store reads these itself
  return useMemo(
    () => useAppStore.getState().getVisibleSessions({ projectPath }),
    [parts, projectPath],
  );
}

interface SessionListProps {
  projectPath: string | null;
  renaming: string | undefined;
  onRename(sessionId: string | undefined): void;
}

const FIRST_COUNT = 8;

function SessionList({ projectPath, renaming, onRename }: SessionListProps) {
  const { t } = useTranslator();
  const sessions = useVisibleSessions(projectPath);
  const activeSessionId = useAppStore((state) => state.activeSessionId);
  const running = useAppStore((state) => state.runningSessions);
  const plans = useAppStore((state) => state.pendingPlans);
  const [isWhole, setWhole] = useState(false);
  // What the user looks at, what works, and what waits for them is never out of sight.
  const isPresent = ({ id }: SessionRow) =>
    id === activeSessionId || running[id] === true || plans[id] !== undefined;
  const shown = sessions.filter(
    (session, index) => isWhole || index < FIRST_COUNT || isPresent(session),
  );
  const hidden = sessions.length - shown.length;
  if (sessions.length === 0) {
    const text = projectPath ? 'nav.noProjectSessions' : 'nav.noTemporarySessions';
    return <p className="sidebar-note">{t(text)}</p>;
  }
  return (
    <ul>
      {shown.map((session) => (
        <SessionItem
          key={session.id}
          session={session}
          selected={session.id === activeSessionId}
          renaming={session.id === renaming}
          onRename={onRename}
        />
      ))}
      {hidden > 0 && (
        <li>
          <button type="button" className="sidebar-more" onClick={() => setWhole(true)}>
            {t('project.showMoreSessions', { count: hidden })}
          </button>
        </li>
      )}
    </ul>
  );
}

function Projects(props: Omit<SessionListProps, 'projectPath'>) {
  const { t } = useTranslator();
  const projects = useProjects();
  const projectMeta = useAppStore((state) => state.projectMeta);
  const { toggleProjectCollapsed, newSession } = useAppStore.getState();
  if (projects.length === 0) {
    return (
      <div className="sidebar-note">
        {t('project.noProjects')}
        <Button size="sm" onClick={() => runMenuCommand('openProject')}>
          {t('project.openFolder')}
        </Button>
      </div>
    );
  }
  return projects.map(({ key, path, name, pinned }) => {
    const isCollapsed = projectMeta[key]?.collapsed === true;
    return (
      <div key={key} className="sidebar-session-group">
        <div className="sidebar-session-group-title" data-project={path}>
          <button
            type="button"
            aria-expanded={!isCollapsed}
            title={path}
            onClick={() => toggleProjectCollapsed(path)}
          >
            <ChevronIcon size={14} />
            {pinned ? <PinIcon size={14} fill="currentColor" /> : <FolderIcon size={14} />}
            <span className="truncate">{name}</span>
          </button>
          <TooltipButton
            className="icon-btn"
            tooltip={t('project.newTask')}
            onClick={() => newSession({ projectPath: path }).catch(showError)}
          >
            <AddIcon size={14} />
          </TooltipButton>
        </div>
        {!isCollapsed && <SessionList {...props} projectPath={path} />}
      </div>
    );
  });
}

function Sessions() {
  const { t } = useTranslator();
  const [renaming, setRenaming] = useState<string>();
  const { openSessionMenu, sessionMenu } = useSessionMenu(setRenaming);
  const list = { renaming, onRename: setRenaming };
  const { newSession } = useAppStore.getState();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu belongs to the rows within
    <div className="sidebar-sessions" onContextMenu={openSessionMenu}>
      <section>
        <div className="sidebar-section-toolbar">
          <h2>{t('nav.projects')}</h2>
          <SortMenu />
          <TooltipButton
            className="icon-btn"
            tooltip={withShortcut(t('project.openFolder'), 'openProject')}
            onClick={() => runMenuCommand('openProject')}
          >
            <AddIcon size={14} />
          </TooltipButton>
        </div>
        <Projects {...list} />
      </section>
      <section>
        <div className="sidebar-section-toolbar">
          <h2>{t('nav.temporarySessions')}</h2>
          <TooltipButton
            className="icon-btn"
            tooltip={t('nav.newTemporarySession')}
            onClick={() => newSession({ projectPath: null }).catch(showError)}
          >
            <AddIcon size={14} />
          </TooltipButton>
        </div>
        <SessionList {...list} projectPath={null} />
      </section>
      {sessionMenu}
    </div>
  );
}

/** A menu that is open, and a name that is being changed, have the keys for themselves. */
function moveAmongRows(event: KeyboardEvent<HTMLElement>): void {
  if (event.defaultPrevented || event.target instanceof HTMLInputElement) return;
  if (event.key.startsWith('Arrow')) moveFocusByKey(event);
}

export function Sidebar() {
  const { t } = useTranslator();
  const width = useWindowState((state) => state.sidebarWidth);
  const query = useWindowState((state) => state.sessionQuery);
  const search = (sessionQuery: string) => useWindowState.setState({ sessionQuery });
  const list = useRef<HTMLDivElement>(null);
  const leaveSearchField = (event: KeyboardEvent) => {
    const first = list.current?.querySelector<HTMLElement>('li button');
    if (event.key === 'Escape') search('');
    else if (event.key === 'ArrowDown') first?.focus();
    else if (event.key === 'Enter' && query.trim()) first?.click();
    else return;
    event.preventDefault();
  };
  return (
    <aside className="sidebar" style={{ width }} aria-label={t('nav.sessions')}>
      <header className="sidebar-header">
        <span className="brand">
          <BrandLogo size={20} />
          {t('app.shellName')}
        </span>
        <TooltipButton
          className="icon-btn no-drag"
          tooltip={withShortcut(t('nav.collapseSidebar'), 'toggleSidebar')}
          onClick={toggleSidebar}
        >
          <CollapseIcon />
        </TooltipButton>
      </header>
      <div className="sidebar-actions">
        <button
          type="button"
          className="sidebar-new-task"
          title={withShortcut(t('nav.newTask'), 'newTask')}
          onClick={() => runMenuCommand('newTask')}
        >
          <NewTaskIcon size={15} />
          {t('nav.newTask')}
        </button>
        <div className="sidebar-search">
          <SearchIcon size={14} />
          <Input
            type="search"
            aria-label={t('nav.search')}
            placeholder={t('nav.search')}
            title={withShortcut(t('search.placeholder'), 'openSearch')}
            value={query}
            onChange={(event) => search(event.target.value)}
            onKeyDown={leaveSearchField}
          />
        </div>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its buttons take the keys */}
      <div ref={list} className="sidebar-body" onKeyDown={moveAmongRows}>
        {query.trim() ? <SearchResults query={query.trim()} /> : <Sessions />}
      </div>
      <ResizeHandle
        edge="right"
        value={width}
        min={MIN_SIDEBAR_WIDTH}
        max={MAX_SIDEBAR_WIDTH}
        label={t('nav.resizeSidebar')}
        valueText={t('nav.sidebarWidth', { width })}
        collapseBelow={MIN_SIDEBAR_WIDTH / 2}
        onCollapse={toggleSidebar}
        onChange={(next) => setSidebarWidth(next, { keep: false })}
        onCommit={(next) => setSidebarWidth(next, { keep: true })}
        onDoubleClick={() => setSidebarWidth(DEFAULT_SIDEBAR_WIDTH, { keep: true })}
      />
    </aside>
  );
}
