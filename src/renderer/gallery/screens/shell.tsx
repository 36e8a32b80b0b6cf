/*
 * Lays out the application window from its properties: sidebar at the left, page in the middle, an
 * optional panel and the window buttons. The title does two jobs, as heading of the top bar and as
 * the current row in the sidebar.
 */
import type { ReactNode } from 'react';
import { TooltipButton } from '#renderer/kit';
import { BellIcon, CloseIcon, MaximizeIcon, MinimizeIcon, PanelIcon } from '../icons.ts';
import './shell.css';
import { Sidebar } from './sidebar.tsx';

/** The window around a page: the sidebar, the title bar, and the panel at the right. */
export function Shell(props: { title?: string; panel?: ReactNode; children: ReactNode }) {
  // Without a title the header element stays but holds no heading. The panel decides two things
  // together: whether the side area is rendered, and whether its toggle is announced as pressed.
  return (
    <div className="app-shell">
      <Sidebar current={props.title} />
      <main className="main-pane">
        <header className="conversation-topbar">
          {props.title && <h1 className="truncate">{props.title}</h1>}
        </header>
        {props.children}
      </main>
      {props.panel && <aside className="work-panel">{props.panel}</aside>}
      <div className="window-chrome">
        <TooltipButton className="icon-btn" tooltip="Notifications">
          <BellIcon />
        </TooltipButton>
        <TooltipButton
          className="icon-btn"
          tooltip="Toggle side panel"
          aria-pressed={Boolean(props.panel)}
        >
          <PanelIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip="Minimize">
          <MinimizeIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip="Maximize">
          <MaximizeIcon size={14} />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip="Close">
          <CloseIcon />
        </TooltipButton>
      </div>
    </div>
  );
}
