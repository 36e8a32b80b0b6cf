/*
 * Draws the sidebar, from the header to the resize handle, and handles keyboard and pointer around
 * its list. A key press bubbles from the focused element to the body, which takes the arrows, and
 * on to the aside, which takes Tab; both handlers search the rows as they are drawn at that moment
 * and keep no index. Pointer moves over the body become the isHeld flag of the list. Page, width
 * and the pending state come from stores, so the component itself holds just focus and aim.
 */
import './sidebar.css';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { AccountEntryButton } from '#renderer/account';
import {
  openSessionById,
  setSidebarWidth,
  toggleSidebar,
  useMaxSidebarWidth,
  useWindowState,
  withShortcut,
} from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  BrandLogo,
  CollapseIcon,
  type Icon,
  joinClassNames,
  PluginIcon,
  ResizeHandle,
  Skeleton,
  TooltipButton,
} from '#renderer/kit';
import { PhoneButton } from '#renderer/phone';
import { DEFAULT_SIDEBAR_WIDTH, MIN_SIDEBAR_WIDTH, type Page, useAppStore } from '#renderer/store';
import type { TextKey } from '#shared/texts';
import { AccountIcon, ScheduledIcon, SettingsIcon } from '../icons.ts';
import { NotificationCenter } from './notification-center.tsx';
import { SessionLists } from './session-lists.tsx';

/**
 * Both selectors must match the markup of the session rows: if either name changes there, the keys
 * stop working without an error.
 */
const ROW = '[data-sidebar-session-row]';
const SESSION = '.thread-item-main';

/** Up and down lead from session to session; on a project, they move the project. */
function moveAmongSessions(event: KeyboardEvent<HTMLElement>): void {
  // Other keys give undefined, which the check below turns away.
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  const row = (event.target as HTMLElement).closest(ROW);
  // A prevented event was already used by a handler further in, and without a row the focus is on
  // something else in the list.
  if (!step || event.defaultPrevented || !row) return;
  const rows = [...event.currentTarget.querySelectorAll(ROW)];
  // Keeps the arrow from scrolling the list too, even at its ends, where the focus stays put.
  event.preventDefault();
  // With five rows, up from the first asks for index -1 and down from the last for 5: both are
  // undefined, so nothing is focused. The rows are those of the whole body, so a step can cross
  // from one project into the next.
  rows[rows.indexOf(row) + step]?.querySelector<HTMLElement>(SESSION)?.focus();
}

/** Tab leads past the rest of a list, which may be long: within it, up and down do. */
function leaveSessions(event: KeyboardEvent<HTMLElement>): void {
  const { key, shiftKey, currentTarget } = event;
  const target = event.target as HTMLElement;
  const row = target.closest(ROW);
  // Inside a row, Tab keeps its usual effect: forward from the session to the row's other buttons,
  // and back from those with Shift. It leaps only forward from one of the others, or back from the
  // session itself.
  if (key !== 'Tab' || !row || target.matches(SESSION) !== shiftKey) return;
  const rows = row.closest('.sidebar-session-group-body')?.querySelectorAll(ROW) ?? [];
  // The edge to leap over is the first row of the group going back and the last going forward. A
  // row outside such a group is its own edge.
  const end = rows[shiftKey ? 0 : rows.length - 1] ?? row;
  // compareDocumentPosition returns a bit mask, so the filter below tests one bit with & instead
  // of comparing for equality.
  const side = shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const stops = [...currentTarget.querySelectorAll<HTMLElement>('button, [tabindex="0"]')].filter(
    (stop) => !stop.closest(ROW) && end.compareDocumentPosition(stop) & side,
  );
  // Stops come in document order, so the nearest one is the last of those before the edge, or the
  // first of those after it.
  const next = stops.at(shiftKey ? -1 : 0);
  // With no stop left on that side, the browser moves the focus as usual.
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** False while another window has the keyboard: then nothing lights up under the pointer. */
function useWindowFocus(): boolean {
  const [hasFocus, setFocus] = useState(true);
  useEffect(() => {
    const enter = () => setFocus(document.hasFocus());
    const leave = () => setFocus(false);
    window.addEventListener('focus', enter);
    window.addEventListener('blur', leave);
    return () => {
      window.removeEventListener('focus', enter);
      window.removeEventListener('blur', leave);
    };
  }, []);
  return hasFocus;
}

/** The time after its last move at which the pointer is taken to rest. */
const AIM_MS = 5000;

/** True while the pointer is on its way to a row: what it aims at must not move. */
function useAim() {
  const [isAiming, setAiming] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Without this, a timer still running when the sidebar goes would fire after it.
  useEffect(() => () => clearTimeout(timer.current), []);
  const end = () => {
    clearTimeout(timer.current);
    setAiming(false);
  };
  // Each move starts the time again: after moves at 0 s and 3 s, the aim ends at 8 s, not at 5 s.
  const go = () => {
    clearTimeout(timer.current);
    timer.current = setTimeout(end, AIM_MS);
    setAiming(true);
  };
  return { isAiming, aimProps: { onPointerMove: go, onPointerLeave: end } };
}

/** Dragged so narrow, the sidebar goes. */
const SIDEBAR_COLLAPSE_WIDTH_PX = 160;

/**
 * The footer shows the buttons in this order.
 */
const PAGES: { page: Page; text: TextKey; icon: Icon }[] = [
  { page: 'settings', text: 'nav.settings', icon: SettingsIcon },
  { page: 'plugins', text: 'nav.plugins', icon: PluginIcon },
  { page: 'scheduled', text: 'scheduled.title', icon: ScheduledIcon },
];

/** Pressed again, the button of the plugins leads back to where one came from. */
function pressPage(target: Page): void {
  // Read at the moment of the press, so the function needs no subscription and can stay outside
  // the component.
  const { page, setPage, canNavBack, navBack } = useAppStore.getState();
  // Only the plugins button toggles; another page's button sets its page again. With no way back,
  // plugins gives way to the chat.
  if (target !== 'plugins' || page !== 'plugins') setPage(target);
  else if (canNavBack()) navBack();
  else setPage('chat');
}

function Footer() {
  const { t } = useTranslator();
  const page = useAppStore((state) => state.page);
  return (
    <footer className="sidebar-footer footer-actions">
      {PAGES.map(({ page: target, text, icon: PageIcon }) => (
        <TooltipButton
          key={target}
          className={joinClassNames('icon-btn', target === page && 'active')}
          tooltip={t(text)}
          data-nav={target}
          aria-pressed={target === page}
          onClick={() => pressPage(target)}
        >
          <PageIcon />
        </TooltipButton>
      ))}
      <PhoneButton onOpenSession={openSessionById} />
      <NotificationCenter />
    </footer>
  );
}

function AccountRow() {
  const { t } = useTranslator();
  return (
    <div className="sidebar-account-row no-drag">
      <AccountIcon />
      <AccountEntryButton />
      <span className="sidebar-account-byline">{t('account.poweredBy')}</span>
    </div>
  );
}

/** Sessions and projects, beside every page. */
export function Sidebar() {
  const { t } = useTranslator();
  // While the handle is dragged, widths arrive here with keep false; the committed one, and the
  // default after a double click, are set with keep true.
  const width = useWindowState((state) => state.sidebarWidth);
  // Below, focus turns into undefined and not false, so that the attribute is absent: a selector
  // for its mere presence would match "false" too.
  const hasFocus = useWindowFocus();
  const { isAiming, aimProps } = useAim();
  const areSessionsPending = useAppStore((state) => state.areSessionsPending);
  return (
    <aside
      className="sidebar sidebar-surface"
      style={{ width }}
      aria-label={t('nav.sessions')}
      data-window-blur={!hasFocus || undefined}
      onKeyDown={leaveSessions}
    >
      <header className="sidebar-header">
        <TooltipButton
          className="brand no-drag"
          tooltip={t('nav.home')}
          data-nav="home"
          onClick={() => useAppStore.getState().setPage('chat')}
        >
          <BrandLogo size={20} />
          <span>{t('app.shellName')}</span>
        </TooltipButton>
        <TooltipButton
          className="icon-btn no-drag"
          tooltip={withShortcut(t('nav.collapseSidebar'), 'toggleSidebar')}
          ariaLabel={t('nav.collapseSidebar')}
          data-nav="toggle-sidebar"
          aria-expanded="true"
          onClick={toggleSidebar}
        >
          <CollapseIcon />
        </TooltipButton>
      </header>
      <AccountRow />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its buttons take the keys */}
      <div className="sidebar-body" onKeyDown={moveAmongSessions} {...aimProps}>
        {areSessionsPending ? (
          <Skeleton lines={8} label={t('common.loading')} />
        ) : (
          <SessionLists isHeld={isAiming} />
        )}
      </div>
      <Footer />
      <ResizeHandle
        edge="right"
        className="sidebar-resize-handle"
        value={width}
        min={MIN_SIDEBAR_WIDTH}
        max={useMaxSidebarWidth()}
        label={t('nav.resizeSidebar')}
        valueText={t('nav.sidebarWidth', { width })}
        rootAttribute="data-sidebar-resizing"
        collapseBelow={SIDEBAR_COLLAPSE_WIDTH_PX}
        onCollapse={toggleSidebar}
        onChange={(next) => setSidebarWidth(next, { keep: false })}
        onCommit={(next) => setSidebarWidth(next, { keep: true })}
        onDoubleClick={() => setSidebarWidth(DEFAULT_SIDEBAR_WIDTH, { keep: true })}
      />
    </aside>
  );
}
