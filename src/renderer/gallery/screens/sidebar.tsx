/*
 * Draws the sidebar with loose sessions, projects with their sessions, and a footer of shortcuts.
 * The lists are constants; the title passed in decides which row is marked as current. The width
 * is the one thing that changes here, set by the handle at the right edge and applied as an inline
 * style.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { BrandLogo, joinClassNames, ResizeHandle, TooltipButton } from '#renderer/kit';
import {
  AddIcon,
  BellIcon,
  CheckIcon,
  ChevronIcon,
  CollapseIcon,
  FolderIcon,
  PhoneIcon,
  PinIcon,
  PluginsIcon,
  ScheduledIcon,
  SettingsIcon,
  SortIcon,
} from '../icons.ts';
import './sidebar.css';

/**
 * The state is also used as a class name on the status mark, so renaming one means changing the
 * style sheet with it. Undefined stands for a session with nothing to report.
 */
type RowState = 'running' | 'permission' | 'completed' | undefined;

/**
 * A row is a title with an optional state, so ['Release notes for 2.4'] has none. Titles are the
 * keys within a project and must differ there. The active project gets a filled pin and a dot
 * instead of the folder icon; this does not depend on which row is current.
 */
const PROJECTS: { name: string; isActive?: boolean; rows: [string, RowState?][] }[] = [
  {
    name: 'harbor-times',
    isActive: true,
    rows: [
      ['Times are an hour off since Sunday', 'running'],
      ['Cache the tide tables', 'completed'],
      ['Move the map to vector tiles'],
      ['Release notes for 2.4'],
    ],
  },
  {
    name: 'field-notes',
    rows: [['Import old notebooks', 'permission'], ['Sync drops the last edit']],
  },
];

/**
 * A row is current when its title equals the given one exactly, so a small change of wording on
 * either side removes the mark. Without a current title the comparison fails for any row. The
 * check mark is drawn for completed rows; the other states are told apart by their class alone.
 */
function Row({ title, state, current }: { title: string; state?: RowState; current?: string }) {
  return (
    <div className={joinClassNames('thread-item', title === current && 'active')}>
      <span className={joinClassNames('thread-item-status', state)}>
        {state === 'completed' && <CheckIcon size={10} strokeWidth={3} />}
      </span>
      <button type="button" className="thread-item-main truncate">
        {title}
      </button>
    </div>
  );
}

/**
 * The two sessions outside a project are given neither a state nor the current title, so they are
 * not highlighted even if a screen has the same title. Project rows get both.
 */
export function Sidebar({ current }: { current?: string | undefined }) {
  const { t } = useTranslator();
  // In pixels, as React adds the unit to a plain number in a style. The handle is given the range
  // 240 to 520, and the start value must lie within it. Both onChange and onCommit set this state,
  // and nothing saves it, so a new mount starts at 275 again. A double click returns to the same
  // 275, which is written out there a second time and has to be changed along with this one.
  const [width, setWidth] = useState(275);
  return (
    <aside className="sidebar" style={{ width }}>
      <header className="sidebar-header">
        <button type="button" className="brand">
          <BrandLogo size={20} />
          {t('app.shellName')}
        </button>
        <TooltipButton className="icon-btn" tooltip={t('nav.collapseSidebar')}>
          <CollapseIcon />
        </TooltipButton>
      </header>
      <div className="sidebar-body">
        <section>
          <div className="sidebar-section-toolbar">
            <h2>{t('nav.sessions')}</h2>
            <TooltipButton className="icon-btn" tooltip={t('nav.sortSessions')}>
              <SortIcon />
            </TooltipButton>
            <TooltipButton className="icon-btn" tooltip={t('nav.newTemporarySession')}>
              <AddIcon />
            </TooltipButton>
          </div>
          <Row title="Regex for postal codes" />
          <Row title="What does EXDEV mean?" />
        </section>
        <section>
          <div className="sidebar-section-toolbar">
            <h2>{t('nav.projects')}</h2>
            <TooltipButton className="icon-btn" tooltip={t('nav.newProject')}>
              <AddIcon />
            </TooltipButton>
          </div>
          {PROJECTS.map(({ name, isActive, rows }) => (
            <div key={name} className="sidebar-session-group">
              <button type="button" className="sidebar-session-group-title">
                <ChevronIcon size={14} />
                {isActive ? <PinIcon size={14} fill="currentColor" /> : <FolderIcon size={14} />}
                <span className="truncate">{name}</span>
                {isActive && <span className="sidebar-project-active-dot" />}
              </button>
              {rows.map(([title, state]) => (
                <Row key={title} title={title} state={state} current={current} />
              ))}
            </div>
          ))}
        </section>
      </div>
      <footer className="sidebar-footer">
        <TooltipButton className="icon-btn" tooltip={t('nav.settings')}>
          <SettingsIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip={t('nav.plugins')}>
          <PluginsIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip={t('scheduled.title')}>
          <ScheduledIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip={t('phone.title')}>
          <PhoneIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip={t('notice.entry')}>
          <BellIcon />
        </TooltipButton>
      </footer>
      <ResizeHandle
        edge="right"
        value={width}
        min={240}
        max={520}
        label={t('nav.resizeSidebar')}
        valueText={t('nav.sidebarWidth', { width })}
        onChange={setWidth}
        onCommit={setWidth}
        onDoubleClick={() => setWidth(275)}
      />
    </aside>
  );
}
