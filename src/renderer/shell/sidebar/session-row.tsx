/*
 * Draws one session of the sidebar as a row: a main button with state mark, title and labels, and
 * a menu button beside it. The session comes in by props, the mark and the current row are read
 * from the app store, and selection, dragging, card and menu come from the shared sidebar
 * controls. The row holds no state of its own; presses, drags, hovers and menu requests are handed
 * on to those controls, whose new values then draw the row again.
 */
import './session-row.css';
import { type FocusEvent, type KeyboardEvent, memo, type PointerEvent } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  joinClassNames,
  MoreIcon,
  PinIcon,
  type Status,
  StatusMark,
  TooltipButton,
} from '#renderer/kit';
import {
  type AppState,
  displayTitle,
  type SessionRow,
  sessionRowState,
  useAppStore,
} from '#renderer/store';
import { legibleName } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import { isReadOnly } from './session-actions.ts';
import { useSidebarControls } from './sidebar-context.ts';

/**
 * `satisfies` checks the keys and texts but keeps the exact type, so looking up a status that has
 * no text here fails to compile.
 */
export const STATE_TEXTS = {
  permission: 'sessionCollaboration.statusPermission',
  running: 'nav.sessionRunning',
  selected: 'nav.sessionSelected',
  completed: 'nav.sessionCompleted',
  failed: 'nav.sessionFailed',
} as const satisfies Partial<Record<Status, TextKey>>;

/**
 * A session that is being selected counts before the active one: with `b` selecting and `a`
 * active, only `b` is current. Away from the chat page no row is.
 */
const isCurrent = (state: AppState, sessionId: string) =>
  state.page === 'chat' && (state.selectingSessionId ?? state.activeSessionId) === sessionId;

/**
 * Runs as a store selector on each store change, so it only gathers facts by id. A permission, a
 * question or a plan that waits counts alike as pending.
 */
export function sessionStateOf(state: AppState, sessionId: string) {
  return sessionRowState({
    selected: isCurrent(state, sessionId),
    running: state.runningSessions[sessionId] === true,
    outcome: state.sessionOutcomes[sessionId],
    hasPendingPermission: Boolean(
      state.pendingPermissions[sessionId] ??
        state.pendingAsks[sessionId] ??
        state.pendingPlans[sessionId],
    ),
  });
}

/** The mark of a session's state; nothing for a session that simply rests. */
export function SessionRowStatus({ sessionId }: { sessionId: string }) {
  const { t } = useTranslator();
  // The selector gives the finished status, so other store changes that leave it the same do not
  // draw the mark again.
  const status = useAppStore((state) => sessionStateOf(state, sessionId));
  return (
    status && (
      <StatusMark
        status={status}
        label={t(STATE_TEXTS[status])}
        className={`thread-item-status ${status}`}
      />
    )
  );
}

export interface SessionItemProps {
  session: SessionRow;
  /**
   * The place that the session belongs to, for its card; in a list of several projects also for its
   * row.
   */
  space: string;
  /**
   * Goes into the card only; the row does not draw it.
   */
  branch?: string | undefined;
  showsSpace?: boolean | undefined;
}

/** One session. It alone is drawn when its state changes. */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { session, space, branch, showsSpace } = props;
  const { id } = session;
  const { t } = useTranslator();
  const controls = useSidebarControls();
  const current = useAppStore((state) => isCurrent(state, id));
  const { openMenu } = controls;
  // Compared by id, since the menu keeps the session object it was opened with while the row may
  // have got a newer one.
  const isMenuOpen = openMenu?.kind === 'session' && openMenu.session.id === id;

  // The card stands in line with the title, so that the marks beside it stay in sight.
  const showCard = (event: PointerEvent | FocusEvent) => {
    const { currentTarget } = event;
    // Without a title element the card stands by the whole button.
    const target = currentTarget.querySelector('.thread-item-title') ?? currentTarget;
    const area = currentTarget.closest('.sidebar');
    controls.showCard({ target, area, session, space, branch }, event);
  };
  /** The browser turns Ctrl with Enter or the space bar into no press, so this does. */
  const selectByKey = (event: KeyboardEvent) => {
    const isPress = event.key === 'Enter' || event.key === ' ';
    // Without Ctrl or Meta the browser makes a click of the key itself, and handling it here too
    // would press twice. Repeats are left out, or a held key would press again and again.
    if (isPress && !event.repeat && (event.ctrlKey || event.metaKey)) {
      controls.press(event, session);
    }
  };
  // The menu button stands beside the main one because buttons may not be nested, and the context
  // menu is caught on the element around both. The browser's own dragging is prevented, as it
  // would cancel the pointer events that a drag begun by `startDrag` follows.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons do the same for the keyboard
    <div
      className={joinClassNames(
        'thread-item',
        current && 'active',
        session.archived && 'archived',
        controls.selected.has(id) && 'selected',
        controls.draggedSessions?.includes(id) && 'is-dragging',
      )}
      data-sidebar-session-row={id}
      onContextMenu={(event) => controls.toggleMenu(event, { kind: 'session', session })}
    >
      <button
        type="button"
        className="thread-item-main"
        aria-current={current ? 'page' : undefined}
        aria-describedby={controls.cardOf === id ? `session-hover-${id}` : undefined}
        onClick={(event) => controls.press(event, session)}
        onKeyDown={selectByKey}
        onPointerDown={(event) => controls.startDrag(event, id)}
        onDragStart={(event) => event.preventDefault()}
        onPointerEnter={showCard}
        onPointerLeave={controls.leaveCard}
        onFocus={showCard}
        onBlur={controls.leaveCard}
      >
        <SessionRowStatus sessionId={id} />
        {session.pinned && <PinIcon size={14} className="thread-item-pin" />}
        <span className="thread-item-title truncate">{displayTitle(session.title)}</span>
        {session.machine && (
          <span className="thread-item-source truncate">{legibleName(session.machine)}</span>
        )}
        {isReadOnly(session) && (
          <span className="thread-item-source" title="Native Wexa session">
            Wexa
          </span>
        )}
        {showsSpace && <span className="thread-item-project truncate">{space}</span>}
      </button>
      <TooltipButton
        className="icon-btn thread-item-more"
        tooltip={t('nav.sessionActions')}
        data-action="session-menu"
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        onClick={(event) => controls.toggleMenu(event, { kind: 'session', session })}
      >
        <MoreIcon size={14} />
      </TooltipButton>
    </div>
  );
});
