import {
  createContext,
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  useContext,
} from 'react';
import type { HoverRequest } from '#renderer/kit';
import type { SessionRow } from '#renderer/store';
import type { SidebarProjectGroup } from './session-tree.ts';

/** A request for a session's card, with the place that the session works in. */
export interface SessionCardRequest extends HoverRequest {
  session: SessionRow;
  /** The project's name, or that there is none. */
  space: string;
  branch: string | undefined;
}

export type MenuTarget =
  | { kind: 'session'; session: SessionRow }
  | { kind: 'project'; group: SidebarProjectGroup }
  | { kind: 'sessions' | 'projects' };

/** State that the rows share. Which sessions are drawn, and in which state, is not part of it. */
export interface SidebarControls {
  selected: ReadonlySet<string>;
  /** The dragged sessions, and the project that they would go to. */
  draggedSessions: readonly string[] | undefined;
  dropProject: string | undefined;
  openMenu: MenuTarget | undefined;
  /** The session whose card is open. */
  cardOf: string | undefined;

  press(event: MouseEvent | KeyboardEvent, session: SessionRow): void;
  /** At the button that was pressed, or under the pointer. */
  toggleMenu(event: MouseEvent<HTMLElement>, target: MenuTarget): void;
  showCard(request: SessionCardRequest, event: PointerEvent | FocusEvent): void;
  leaveCard(): void;
  startDrag(event: PointerEvent, sessionId: string): void;
}

const SidebarContext = createContext<SidebarControls | null>(null);
export const SidebarControlsProvider = SidebarContext.Provider;

export function useSidebarControls(): SidebarControls {
  const controls = useContext(SidebarContext);
  if (!controls) throw new Error('Rows of sessions stand in the sidebar only');
  return controls;
}
