import './title-bar-nav.css';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from './button.tsx';
import { ExpandSidebarIcon, NewTaskIcon } from './named-icons.ts';

export interface TitleBarNavProps {
  onToggleSidebar(): void;
  onNewTask(): void;
  /** The shortcut as it is written on keys; empty when it is switched off. */
  sidebarToggleShortcut?: string;
}

/** The buttons of the title bar while the sidebar is collapsed. */
export function TitleBarNav(props: TitleBarNavProps) {
  const { t } = useTranslator();
  const expand = t('nav.expandSidebar');
  const shortcut = props.sidebarToggleShortcut;
  return (
    <div className="titlebar-nav no-drag">
      <TooltipButton
        className="title-nav-btn"
        data-nav="toggle-sidebar"
        aria-expanded={false}
        ariaLabel={expand}
        tooltip={shortcut ? `${expand} (${shortcut})` : expand}
        onClick={props.onToggleSidebar}
      >
        <ExpandSidebarIcon size={15} />
      </TooltipButton>
      <TooltipButton
        className="title-nav-btn"
        data-nav="new-task"
        tooltip={t('nav.newTask')}
        onClick={props.onNewTask}
      >
        <NewTaskIcon size={15} />
      </TooltipButton>
    </div>
  );
}
