/*
 * Draws the bar above a conversation: a button for the sidebar, the title, and buttons for a new
 * task and the search. Title, project and sidebar width come from stores; what the buttons do is
 * handed in by the parent. The sidebar button stays in the page while the sidebar is open, but is
 * then hidden from screen readers and left out of the tab order.
 */
import './top-bar.css';
import type { CSSProperties } from 'react';
import { useWindowState } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  ExpandSidebarIcon,
  joinClassNames,
  NewTaskIcon,
  SearchIcon,
  TooltipButton,
} from '#renderer/kit';
import { displayTitle, projectDisplayName, useAppStore } from '#renderer/store';

export interface ConversationTopBarProps {
  sidebarCollapsed: boolean;
  workPanelOpen: boolean;
  onToggleSidebar(): void;
  onNewTask(): void;
  onOpenSearch(): void;
}

/** The title of the conversation, in line with its text, and the ways to another one. */
export function ConversationTopBar(props: ConversationTopBarProps) {
  const { sidebarCollapsed, workPanelOpen, onToggleSidebar, onNewTask, onOpenSearch } = props;
  const { t } = useTranslator();
  // The selector returns just the title, so other changes to the sessions do not redraw the bar.
  // It is undefined while no session matches the active id.
  const title = displayTitle(
    useAppStore(
      ({ sessions, activeSessionId }) => sessions.find(({ id }) => id === activeSessionId)?.title,
    ),
  );
  // Without a workspace this stays empty, and the tooltip of the heading has the title alone.
  const project = useAppStore(
    ({ workspace }) => workspace && projectDisplayName(workspace.path, workspace.name),
  );
  const sidebarWidth = useWindowState((state) => state.sidebarWidth);
  // A collapsed sidebar counts as 0, whatever width is stored: 260 gives `260px` when open and
  // `0px` when collapsed. The cast is needed as `CSSProperties` knows no custom properties.
  const style = { '--sidebar-width': `${sidebarCollapsed ? 0 : sidebarWidth}px` } as CSSProperties;
  return (
    <div
      role="toolbar"
      style={style}
      aria-label={t('nav.conversation')}
      className={joinClassNames(
        'conversation-topbar',
        sidebarCollapsed && 'ct-collapsed',
        workPanelOpen && 'ct-work-panel-open',
      )}
    >
      <div className="ct-lead" aria-hidden={!sidebarCollapsed}>
        <TooltipButton
          className="icon-btn no-drag"
          tooltip={t('nav.toggleSidebar')}
          tabIndex={sidebarCollapsed ? 0 : -1}
          onClick={onToggleSidebar}
        >
          <ExpandSidebarIcon />
        </TooltipButton>
      </div>
      <h1 className="ct-title truncate" title={project ? `${project} · ${title}` : title}>
        {title}
      </h1>
      <div className="ct-actions no-drag">
        <TooltipButton className="icon-btn" tooltip={t('nav.newTask')} onClick={onNewTask}>
          <NewTaskIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip={t('nav.search')} onClick={onOpenSearch}>
          <SearchIcon />
        </TooltipButton>
      </div>
    </div>
  );
}
