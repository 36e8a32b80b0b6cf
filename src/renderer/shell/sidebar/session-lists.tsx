import { type CSSProperties, Suspense, useEffect, useMemo, useRef, useState } from 'react';
import { openSession, runMenuCommand, showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  FolderIcon,
  joinClassNames,
  lazyPart,
  PlusIcon,
  TooltipButton,
  useEscape,
  useHoverCard,
  useRowSelection,
} from '#renderer/kit';
import { folderKey, projectDisplayName, type SessionRow, useAppStore } from '#renderer/store';
import { useFolderDrop } from './folder-drop.ts';
import { ProjectSection, SESSIONS_PER_GROUP } from './project-group.tsx';
import { startSession } from './session-actions.ts';
import { SessionHoverCard } from './session-hover-card.tsx';
import { SessionItem } from './session-row.tsx';
import { SessionRows } from './session-rows.tsx';
import { SplitHandle, useSessionSplit } from './session-split.tsx';
import { type SidebarProjectGroup, selectionOrder } from './session-tree.ts';
import {
  type SessionCardRequest,
  type SidebarControls,
  SidebarControlsProvider,
  useSidebarControls,
} from './sidebar-context.ts';
import { type SidebarDialog, SidebarMenu, useSidebarMenu } from './sidebar-menu.tsx';
import { SortMenu } from './sort-menu.tsx';
import { useCurrentInView } from './use-current-in-view.ts';
import { useSessionTree } from './use-session-tree.ts';
import { useSidebarDrags } from './use-sidebar-drags.tsx';

export const SidebarDialogs = lazyPart(
  async () => (await import('./sidebar-dialogs.tsx')).SidebarDialogs,
);

const PREFETCH_DELAY_MS = 120;

/** Loads what the pointer rests on before it is pressed. */
function usePrefetch() {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const cancel = () => clearTimeout(timer.current);
  useEffect(() => () => clearTimeout(timer.current), []);
  return {
    cancel,
    start(sessionId: string) {
      cancel();
      timer.current = setTimeout(() => {
        // A failed prefetch is silent: opening the session tells of the failure.
        useAppStore
          .getState()
          .prefetchSession(sessionId)
          .catch(() => {});
      }, PREFETCH_DELAY_MS);
    },
  };
}

/** The sessions and projects, and all that can be done with them. */
export function SessionLists({ isHeld }: { isHeld: boolean }) {
  const tree = useSessionTree(isHeld);
  useCurrentInView(tree);
  const { pinned, groups } = tree;
  const [whole, setWhole] = useState<ReadonlySet<string>>(new Set());
  const order = useMemo(() => {
    const shownOf = ({ key, isCollapsed }: SidebarProjectGroup) => {
      if (isCollapsed) return 0;
      return whole.has(key) ? Number.POSITIVE_INFINITY : SESSIONS_PER_GROUP;
    };
    return selectionOrder(tree, shownOf);
  }, [tree, whole]);
  const selection = useRowSelection(order);
  const { selected } = selection;
  const { projectDrag, sessionDrag } = useSidebarDrags({
    groups,
    sessionIds: order,
    selected,
    onMoved: selection.clear,
  });
  const { menu, toggle, close } = useSidebarMenu();
  const [dialog, setDialog] = useState<SidebarDialog>();
  const hover = useHoverCard<SessionCardRequest>();
  const prefetch = usePrefetch();
  useEscape(selected.size > 0 && !menu, selection.clear);

  const controls: SidebarControls = {
    selected,
    draggedSessions: sessionDrag.moved,
    dropProject: sessionDrag.dropTarget,
    openMenu: menu?.target,
    cardOf: hover.card?.session.id,
    press(event, session) {
      prefetch.cancel();
      hover.hide();
      if (selection.handleClick(event, session.id)) return;
      openSession(session.id).catch(showErrorToast);
    },
    toggleMenu(event, target) {
      hover.hide();
      const isInPlace = event.type === 'contextmenu' && selected.size > 0;
      if (target.kind === 'session' && isInPlace) selection.add(target.session.id);
      toggle(event, target);
    },
    showCard(request, event) {
      prefetch.start(request.session.id);
      hover.show(request, event);
    },
    leaveCard() {
      prefetch.cancel();
      hover.scheduleHide();
    },
    startDrag(event, sessionId) {
      if (useAppStore.getState().runningSessions[sessionId]) return;
      sessionDrag.handleProps(sessionId).onPointerDown(event);
    },
  };
  return (
    <SidebarControlsProvider value={controls}>
      {pinned.length > 0 && <PinnedSessions sessions={pinned} groups={groups} />}
      <TemporarySessions sessions={tree.temporary} pinnedCount={pinned.length} />
      <Projects
        groups={groups}
        whole={whole}
        onShowAll={(key) => setWhole(new Set(whole).add(key))}
        projectDrag={projectDrag}
        sessionDrag={sessionDrag}
      />
      {projectDrag.chip}
      {sessionDrag.chip}
      {menu && (
        <SidebarMenu
          menu={menu}
          selected={selected}
          onClose={close}
          onClearSelection={selection.clear}
          onDialog={setDialog}
        />
      )}
      {dialog && (
        <Suspense>
          <SidebarDialogs dialog={dialog} onClose={() => setDialog(undefined)} />
        </Suspense>
      )}
      {hover.card && (
        <SessionHoverCard {...hover} key={hover.card.session.id} request={hover.card} />
      )}
    </SidebarControlsProvider>
  );
}

interface PinnedSessionsProps {
  sessions: readonly SessionRow[];
  groups: readonly SidebarProjectGroup[];
}

/** Pinned sessions of all projects, so each row names its own. */
function PinnedSessions({ sessions, groups }: PinnedSessionsProps) {
  const { t } = useTranslator();
  const projectMeta = useAppStore((state) => state.projectMeta);
  const placeOf = ({ projectPath }: SessionRow) => {
    const key = folderKey(projectPath);
    if (!projectPath || !key) return { space: t('nav.hoverCardTemporarySpace') };
    const group = groups.find((one) => one.key === key);
    const name = group?.name ?? projectDisplayName(projectPath, projectMeta[key]?.name);
    return { space: name, branch: group?.branch };
  };
  return (
    <section
      className="sidebar-pinned-sessions"
      data-sidebar-session-section="pinned"
      aria-label={t('nav.pinnedSessions')}
    >
      <div className="sidebar-session-group-body pinned">
        <SessionRows rows={sessions} isFirst>
          {(session) => (
            <SessionItem key={session.id} session={session} {...placeOf(session)} showsSpace />
          )}
        </SessionRows>
      </div>
    </section>
  );
}

interface TemporarySessionsProps {
  sessions: readonly SessionRow[];
  pinnedCount: number;
}

/** The sessions without a project. */
function TemporarySessions({ sessions, pinnedCount }: TemporarySessionsProps) {
  const { t } = useTranslator();
  const { toggleMenu } = useSidebarControls();
  const list = useRef<HTMLDivElement>(null);
  const split = useSessionSplit(list, pinnedCount);
  const { shownHeight } = split;
  const hasHeight = shownHeight !== undefined;
  const style = { '--ds-sidebar-sessions-height': `${shownHeight}px` } as CSSProperties;
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its button does the same */}
      <section
        className={joinClassNames('sidebar-standalone-sessions', hasHeight && 'has-height')}
        data-sidebar-session-section="temporary"
        style={hasHeight ? style : undefined}
        onContextMenu={(event) => toggleMenu(event, { kind: 'sessions' })}
      >
        <div className="sidebar-section-toolbar" data-sidebar-section="sessions">
          <h2>{t('nav.sessions')}</h2>
          <SortMenu />
          <TooltipButton
            className="icon-btn"
            tooltip={t('nav.newTemporarySession')}
            data-action="new-standalone-session"
            onClick={() => startSession(null).catch(showErrorToast)}
          >
            <PlusIcon />
          </TooltipButton>
        </div>
        <div ref={list} className="sidebar-session-group-body standalone">
          {sessions.length === 0 && (
            <p className="sidebar-session-empty">{t('nav.noTemporarySessions')}</p>
          )}
          <SessionRows rows={sessions.filter(({ pinned }) => !pinned)} isFirst>
            {(session) => (
              <SessionItem
                key={session.id}
                session={session}
                space={t('nav.hoverCardTemporarySpace')}
              />
            )}
          </SessionRows>
        </div>
      </section>
      <SplitHandle list={list} split={split} />
    </>
  );
}

/** The number of rows that are in the window when the sidebar opens, and drawn at once. */
const FIRST_ROWS = 20;

interface ProjectsProps extends ReturnType<typeof useSidebarDrags> {
  groups: readonly SidebarProjectGroup[];
  /** The projects that show all of their sessions. */
  whole: ReadonlySet<string>;
  onShowAll(key: string): void;
}

function Projects({ groups, whole, onShowAll, projectDrag, sessionDrag }: ProjectsProps) {
  const { t } = useTranslator();
  const { toggleMenu } = useSidebarControls();
  const folders = useFolderDrop();
  const openProject = () => runMenuCommand('openProject');
  let rows = 0;
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its button does the same */}
      <div
        className="sidebar-section-toolbar"
        data-sidebar-section="projects"
        onContextMenu={(event) => toggleMenu(event, { kind: 'projects' })}
      >
        <h2>{t('nav.projects')}</h2>
        <TooltipButton
          className="icon-btn"
          tooltip={t('nav.newProject')}
          data-action="new-project"
          onClick={openProject}
        >
          <PlusIcon />
        </TooltipButton>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button above does the same */}
      <div
        {...folders.handlers}
        className={joinClassNames(
          'sidebar-session-groups',
          folders.dropTargetActive && 'is-drop-target',
        )}
        onContextMenu={(event) => toggleMenu(event, { kind: 'projects' })}
      >
        {groups.length === 0 && (
          <button type="button" className="sidebar-open-project" onClick={openProject}>
            <FolderIcon size={15} />
            {t('project.open')}
          </button>
        )}
        {groups.map((group) => {
          const isFirst = rows < FIRST_ROWS;
          rows += group.isCollapsed ? 1 : 1 + Math.min(group.sessions.length, SESSIONS_PER_GROUP);
          return (
            <ProjectSection
              key={group.key}
              group={group}
              isFirst={isFirst}
              isWhole={whole.has(group.key)}
              onShowAll={onShowAll}
              className={projectDrag.classNameOf(group.key)}
              itemProps={projectDrag.itemProps(group.key)}
              handleProps={projectDrag.handleProps(group.key)}
              dropProps={sessionDrag.itemProps(group.key)}
            />
          );
        })}
      </div>
    </>
  );
}
