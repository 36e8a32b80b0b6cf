/*
 * Draws one project of the sidebar: a heading that folds it, and below it the sessions that aren't
 * pinned, ten at first. `ProjectSection` decides whether the project is near enough to the window
 * to be drawn; if not, it sets a style that reserves the room. The drawn rows and the reserved
 * room both come from `shownSessions`, so they must keep agreeing or the list would jump while
 * scrolling. Menus and drop targets come from the sidebar context, while folding and session state
 * go through the app store.
 */
import './project-group.css';
import { memo, type ReactNode, useMemo, useRef } from 'react';
import { showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronIcon,
  FolderIcon,
  joinClassNames,
  MoreIcon,
  OpenFolderIcon,
  PinIcon,
  PlusIcon,
  StatusMark,
  TooltipButton,
  useNearWindow,
  type useSortable,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { ensureProjectActive, relocateProject, startSession } from './session-actions.ts';
import { SessionItem } from './session-row.tsx';
import { placeOfRows, SessionRows, withDays } from './session-rows.tsx';
import type { SidebarProjectGroup } from './session-tree.ts';
import { useSidebarControls } from './sidebar-context.ts';

/** How many sessions a project shows until it is asked for more. */
export const SESSIONS_PER_GROUP = 10;

/** The id of a project's heading. Its key may hold characters that ids can't. */
function sidebarProjectDomId(key: string): string {
  // Each UTF-16 unit of the key is mixed in by XOR and a multiplication. `Math.imul` keeps that to
  // 32 bits, where a plain product would lose its low digits. The same key gives the same id at
  // each render, which the aria attributes rely on.
  let hash = 2166136261;
  for (let index = 0; index < key.length; index += 1) {
    hash = Math.imul(hash ^ key.charCodeAt(index), 16777619);
  }
  // `>>> 0` makes the number unsigned, so no minus sign gets into the id; base 36 leaves only
  // digits and letters.
  return `sidebar-project-${(hash >>> 0).toString(36)}`;
}

async function toggle({ path, isActive, isCollapsed }: SidebarProjectGroup): Promise<void> {
  // A project that isn't active is activated first, and stays folded as it was if that doesn't
  // succeed.
  if (!isActive && !(await ensureProjectActive(path))) return;
  // Goes by the state that was drawn when the user clicked, not by one that may have changed
  // during the activation.
  useAppStore.getState().setProjectCollapsed(path, !isCollapsed);
}

/** Whether a session waits for the user whose own row is not there to say so. */
function useHiddenQuestion(
  { sessions, isCollapsed }: SidebarProjectGroup,
  isWhole: boolean,
): boolean {
  const hidden = useMemo(() => {
    // Pinned sessions are left out here as in `shownSessions`, so both cut the same list at the
    // same place.
    const unpinned = sessions.filter(({ pinned }) => !pinned);
    const shown = isWhole ? unpinned.length : SESSIONS_PER_GROUP;
    // With 14 unpinned sessions, an open project hides the last 4, and none once it is whole. A
    // folded one hides all 14, since the slice then starts at 0.
    return new Set(unpinned.slice(isCollapsed ? 0 : shown).map(({ id }) => id));
  }, [sessions, isCollapsed, isWhole]);
  // Yields a boolean, so answers to questions of other sessions don't change the result. One
  // hidden session with a question of any of the three kinds is enough.
  return useAppStore(({ pendingPermissions, pendingAsks, pendingPlans }) =>
    [pendingPermissions, pendingAsks, pendingPlans].some((questions) =>
      Object.keys(questions).some((id) => hidden.has(id)),
    ),
  );
}

/** The sessions that a project shows, and how many more it has. */
function shownSessions({ sessions }: SidebarProjectGroup, isWhole: boolean) {
  const unpinned = sessions.filter(({ pinned }) => !pinned);
  const shown = isWhole ? unpinned : unpinned.slice(0, SESSIONS_PER_GROUP);
  // `rest` counts the unpinned sessions beyond the limit: 14 of them give 10 rows and a rest of 4.
  // Zero means that the button for more is not drawn.
  return { rows: withDays(shown), rest: unpinned.length - shown.length };
}

/** The room of a project that is not drawn: its name, its sessions, and the way to the others. */
function placeOf(group: SidebarProjectGroup, isWhole: boolean) {
  // A folded project has no rows, so its heading is all that needs room.
  if (group.isCollapsed) return placeOfRows([], 1);
  const { rows, rest } = shownSessions(group, isWhole);
  // The second argument counts the lines besides the rows: the heading, and either the button for
  // more or the note that there are no sessions. These two exclude each other, so it is never
  // above 2.
  return placeOfRows(rows, rest > 0 || group.sessions.length === 0 ? 2 : 1);
}

type Sortable = ReturnType<typeof useSortable>;

export interface ProjectSectionProps {
  group: SidebarProjectGroup;
  /** True for the first group, whose rows are in the window when the sidebar opens. */
  isFirst: boolean;
  /**
   * Lifts the limit on the rows. It is held outside the section, because the content unmounts when
   * it is far from the window and would forget it.
   */
  isWhole: boolean;
  onShowAll(key: string): void;
  className: string;
  itemProps: ReturnType<Sortable['itemProps']>;
  handleProps: ReturnType<Sortable['handleProps']>;
  /** Makes it a place to drop sessions on. */
  dropProps: ReturnType<Sortable['itemProps']>;
}

/** A project with its sessions. Far from the window, it only keeps their place. */
export function ProjectSection(props: ProjectSectionProps) {
  const { group, className, itemProps, isFirst, isWhole } = props;
  const { dropProject } = useSidebarControls();
  const id = sidebarProjectDomId(group.key);
  const section = useRef<HTMLElement>(null);
  // The hook stands on the left so that it runs at each render; after `isFirst ||` it would be
  // skipped for the first group, and the order of hooks could change.
  const isNear = useNearWindow(section) || isFirst;
  return (
    <section
      {...itemProps}
      ref={section}
      className={joinClassNames(
        'sidebar-session-group project-group',
        className,
        group.mark.archived && 'archived',
        dropProject === group.key && 'is-drop-target',
        !isNear && 'session-rows',
      )}
      style={isNear ? undefined : placeOf(group, isWhole)}
      aria-labelledby={isNear ? id : undefined}
      data-sidebar-project-group={group.key}
      data-current-workspace={group.isActive || undefined}
    >
      {isNear && <ProjectContent {...props} id={id} />}
    </section>
  );
}

function ProjectContent(props: ProjectSectionProps & { id: string }) {
  const { group, dropProps, id } = props;
  const { toggleMenu } = useSidebarControls();
  // A folded project doesn't mount its sessions, but their region stays in the page, hidden, so
  // that `aria-controls` of the heading still finds it.
  const { isCollapsed } = group;
  return (
    <div {...dropProps}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button in it opens the menu, too */}
      <div
        className="sidebar-session-group-header"
        onContextMenu={(event) => toggleMenu(event, { kind: 'project', group })}
      >
        <ProjectHeader {...props} id={id} />
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: the section is around it */}
      <div
        id={`${id}-sessions`}
        role="region"
        aria-labelledby={id}
        className={joinClassNames('sidebar-session-group-body project', isCollapsed && 'collapsed')}
        hidden={isCollapsed}
      >
        {!isCollapsed && (
          <ProjectSessions
            group={group}
            isFirst={props.isFirst}
            isWhole={props.isWhole}
            onShowAll={props.onShowAll}
          />
        )}
      </div>
    </div>
  );
}

function ProjectHeader(props: ProjectSectionProps & { id: string }) {
  const { group, handleProps, id } = props;
  const { path, name, isActive, isCollapsed, isMissing } = group;
  const isPinned = group.mark.pinned === true;
  const { t } = useTranslator();
  const { openMenu, toggleMenu } = useSidebarControls();
  // Asked with the same `isWhole` as the rows, so the mark goes away when the waiting session gets
  // a row of its own.
  const isAsking = useHiddenQuestion(group, props.isWhole);
  const Folder = isCollapsed ? FolderIcon : OpenFolderIcon;
  // There is room for one mark, and the first case that holds wins: a waiting question hides a
  // missing folder, which in turn hides the pin. The folder icon is left when none applies.
  let mark: ReactNode = <Folder size={15} />;
  if (isAsking) {
    mark = <StatusMark status="permission" label={t('sessionCollaboration.statusPermission')} />;
  } else if (isMissing) {
    mark = <StatusMark status="failed" label={t('project.folderMissing')} />;
  } else if (isPinned) {
    mark = <PinIcon size={14} fill="currentColor" className="sidebar-project-pin" />;
  }
  return (
    <>
      <TooltipButton
        {...handleProps}
        id={id}
        className="sidebar-session-group-title project-toggle"
        tooltip={path}
        tooltipDelayMs={500}
        tooltipClassName="ui-tooltip-path"
        ariaLabel={name}
        aria-describedby={`${id}-path-description`}
        aria-expanded={!isCollapsed}
        aria-controls={`${id}-sessions`}
        aria-keyshortcuts="ArrowUp ArrowDown"
        data-action="toggle-project-collapse"
        onClick={() => toggle(group).catch(showErrorToast)}
      >
        <span className="project-toggle-mark">
          {mark}
          <ChevronIcon
            size={14}
            className={joinClassNames('sidebar-disclosure-icon', isCollapsed && 'collapsed')}
          />
        </span>
        <span className="truncate">{name}</span>
        {isActive && (
          <span
            className="sidebar-project-active-dot"
            role="img"
            aria-label={t('project.active')}
          />
        )}
      </TooltipButton>
      <span id={`${id}-path-description`} className="sr-only">
        {path}. {t('project.reorder', { name })}
      </span>
      <TooltipButton
        className="icon-btn thread-item-more project-more"
        tooltip={t('project.openActions', { name })}
        aria-haspopup="menu"
        aria-expanded={openMenu?.kind === 'project' && openMenu.group.key === group.key}
        onClick={(event) => toggleMenu(event, { kind: 'project', group })}
      >
        <MoreIcon size={14} />
      </TooltipButton>
      <TooltipButton
        className="icon-btn sidebar-session-group-add"
        tooltip={t(isActive ? 'project.newTask' : 'project.openAndNewTask')}
        onClick={() => startSession(path).catch(showErrorToast)}
      >
        <PlusIcon size={14} />
      </TooltipButton>
    </>
  );
}

/** The folder was moved, deleted, or lies on a disk that is not connected. */
function MissingFolder({ group }: { group: SidebarProjectGroup }) {
  const { t } = useTranslator();
  // Taken once without subscribing, as it is an action and not a state that is drawn.
  const { closeProjectPath } = useAppStore.getState();
  return (
    <div className="sidebar-session-empty" role="status">
      {t('project.folderMissing')}
      <span>
        <Button size="sm" onClick={() => relocateProject(group).catch(showErrorToast)}>
          {t('project.createChooseLocation')}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          onClick={() => closeProjectPath(group.path).catch(showErrorToast)}
        >
          {t('project.close')}
        </Button>
      </span>
    </div>
  );
}

/**
 * Skips rendering while these four props stay the same by identity, for example when only the open
 * menu changes. `group` and `onShowAll` therefore have to keep their identity between renders for
 * this to help.
 */
const ProjectSessions = memo(function ProjectSessions(
  props: Pick<ProjectSectionProps, 'group' | 'isFirst' | 'isWhole' | 'onShowAll'>,
) {
  const { group, isFirst, isWhole, onShowAll } = props;
  const { t } = useTranslator();
  // Sessions can all be pinned: then there are no rows and no rest, yet the note for an empty
  // project doesn't show, because it goes by `group.sessions`.
  const { rows, rest } = shownSessions(group, isWhole);
  return (
    <>
      {group.isMissing && <MissingFolder group={group} />}
      {group.sessions.length === 0 && (
        <p className="sidebar-session-empty">{t('nav.noProjectSessions')}</p>
      )}
      <SessionRows rows={rows} isFirst={isFirst}>
        {(session) => (
          <SessionItem
            key={session.id}
            session={session}
            space={group.name}
            branch={group.branch}
          />
        )}
      </SessionRows>
      {rest > 0 && (
        <button type="button" className="sidebar-load-more" onClick={() => onShowAll(group.key)}>
          {t('nav.loadMoreCount', { count: rest })}
        </button>
      )}
    </>
  );
});
