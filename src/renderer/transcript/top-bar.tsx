import './top-bar.css';
import { useTranslator } from '#renderer/foundation';
import {
  ExpandSidebarIcon,
  joinClassNames,
  NewTaskIcon,
  SearchIcon,
  TooltipButton,
} from '#renderer/kit';
import { projectDisplayName, useAppStore } from '#renderer/store';
import { legibleName } from '#shared/legible';

/** What sessions have been called before anybody named them, whatever the language was then. */
const UNTITLED = ['', 'new task', 'new chat', '新建任务', '新对话'];

export const isUntitledTitle = (title: string) => UNTITLED.includes(title.trim().toLowerCase());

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
  const given = useAppStore(
    ({ sessions, activeSessionId }) =>
      sessions.find(({ id }) => id === activeSessionId)?.title ?? '',
  );
  const project = useAppStore(
    ({ workspace }) => workspace && projectDisplayName(workspace.path, workspace.name),
  );
  const title = isUntitledTitle(given) ? t('chat.untitledTask') : legibleName(given);
  return (
    <div
      role="toolbar"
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
