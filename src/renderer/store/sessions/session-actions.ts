import type { NavigationOptions } from '../navigation/navigation-actions.ts';
import type { PlanRestore } from '../plans/restore.ts';
import type { DraftConfiguration } from '../state.ts';
import type { NewTask } from './persistence.ts';

export interface SessionActions {
  /**
   * Reads the list of sessions. With the option, projects of sessions that are new here show again
   * in the sidebar.
   */
  refreshSessions(options?: { revealProjects?: boolean }): Promise<void>;
  /**
   * Settles once the page has the list, or can't get it. Until then, a session that is not in it may
   * exist, and a project may have some.
   */
  whenSessionsListed(): Promise<void>;
  /** The task for which one writes on the home screen. It may be on its way there already. */
  homeTask(): NewTask;
  /**
   * Reads the list soon, once for all news of a moment. Reads only the named sessions if all are
   * named. Never fails.
   */
  refreshSessionsSoon(sessionId?: string): void;
  /** Reads a session's proposals anew. Never fails. */
  restorePendingPlan: PlanRestore;
  refreshPlanCheckpoints(): Promise<void>;
  /** Reads the known transcripts of other machines anew, which have gone on unheard. */
  rereadRemoteSessions(): Promise<void>;
  /** Loads what `selectSession` would show first. */
  prefetchSession(sessionId: string): Promise<void>;
  /** Ends quietly when the user goes elsewhere meanwhile. `record: false` leaves no way back. */
  selectSession(
    sessionId: string,
    options?: NavigationOptions & { record?: boolean },
  ): Promise<void>;
  /** An empty session of the project is used again. `projectPath: null`: without a project. */
  newSession(options?: { projectPath?: string | null }): Promise<void>;
  forkSession(sessionId: string): Promise<void>;
  /** Branches off behind a reply of the active session. Never fails: the chat shows the error. */
  forkAssistantMessage(messageId: string): Promise<void>;
  /** While the session runs, the change waits for the end of the turn. */
  configureActiveSession(patch: DraftConfiguration): Promise<void>;
  /** Stops a session that is about to go out of sight: what waits there begins no more. */
  abortSession(sessionId: string): Promise<void>;
}
