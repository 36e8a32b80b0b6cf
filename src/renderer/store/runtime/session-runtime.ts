import type {
  AgentEventEnvelope,
  SessionWindow,
  SessionWindowRequest,
  TranscriptMessage,
} from '#shared/chat';
import type { SessionConfiguration } from '#shared/ipc';
import type { DraftText } from '../composer/records.ts';
import type { AppState, SessionHistoryWindow } from '../state.ts';

/** A prompt that is on its way to the agent, until its turn has ended. */
export interface SubmittedPrompt {
  /** How many messages the session showed before it. */
  messageCountBeforeSend: number;
  draft: DraftText;
  /** Made by an abort: whether the prompt went back into the composer. */
  abortResolution?: Promise<boolean>;
  resolveAbort?(restored: boolean): void;
}

/** What a tool call's end does not tell again. */
export interface ToolStart {
  toolName: string;
  args: unknown;
  createdAt: string;
  parentToolCallId?: string;
  agentName?: string;
}

/** Compared by identity. */
export interface SessionSelectionToken {
  id: string;
  intent: number;
}

/** Transcripts that are not on screen, as events and reads keep them. */
export interface TranscriptCache {
  /** By session, the latest last; at most 20. */
  readonly sessionTranscriptCache: Map<string, TranscriptMessage[]>;
  readonly sessionHistoryCache: Map<string, SessionHistoryWindow>;
  /** Sessions of which the page knows messages that may not be stored yet. */
  readonly liveSessionTranscripts: Set<string>;
  /** Makes it the latest. Without a window, the one that is known stays. */
  cacheSessionTranscript(
    sessionId: string,
    messages: TranscriptMessage[],
    window?: SessionHistoryWindow,
  ): void;
  /** Reads a page. The newest page is read once at a time, and goes into the cache. */
  loadSessionDetail(
    sessionId: string,
    options?: Omit<SessionWindowRequest, 'id'>,
  ): Promise<{ session?: SessionWindow | null }>;
  /** Reads all of a transcript; nothing for an unknown session. */
  loadFullSessionMessages(
    sessionId: string,
    cache?: boolean,
  ): Promise<TranscriptMessage[] | undefined>;
  /** Follows the store after each of its changes. */
  syncTranscriptProjection(next: AppState, previous: AppState): void;
  insertOptimisticUserMessage(sessionId: string, message: TranscriptMessage): void;
  /** Takes out that very object: a copy that was stored meanwhile stays. */
  retractOptimisticUserMessage(sessionId: string, message: TranscriptMessage): void;
  cacheBackgroundTranscriptEvent(envelope: AgentEventEnvelope): void;
  liveMessageCountForSession(sessionId: string, state: AppState): number;
}

/** Tells an action that has waited whether the user went elsewhere meanwhile. */
export interface NavigationTokens {
  beginNavigationIntent(): number;
  navigationIntentIsCurrent(intent: number): boolean;
  /** Takes the place of any other selection. */
  beginSessionSelection(sessionId: string, intent: number): SessionSelectionToken;
  isCurrentSessionSelection(token: SessionSelectionToken): boolean;
  isSessionSelectionPending(sessionId: string): boolean;
  isSessionSelectionForIntent(intent: number): boolean;
  /** Does nothing for a selection that was overtaken. */
  clearSessionSelection(token: SessionSelectionToken): void;
  /** Runs the step when all earlier ones have settled. */
  queueWorkspaceAlignment<Result>(step: () => Promise<Result>): Promise<Result>;
}

/**
 * What the slices share beside the store's state. Nothing in here draws anything anew; it lives as
 * long as the page.
 */
export interface SessionRuntime extends TranscriptCache, NavigationTokens {
  /** Requests for a new session, by `newSessionScopeKey`. */
  readonly pendingNewSessionRequests: Map<string, Promise<void>>;
  readonly submittedComposerDrafts: Map<string, SubmittedPrompt>;
  /** Changes that wait for the end of a turn, and those on their way. */
  readonly pendingSessionConfigurations: Map<string, SessionConfiguration>;
  readonly sessionConfigurationFlushes: Map<string, Promise<void>>;
  recordToolStart(toolCallId: string, start: ToolStart): void;
  getToolStart(toolCallId: string): ToolStart | undefined;
  removeToolStart(toolCallId: string): void;
  /** A plan that was read before the number rose is out of date. */
  nextPlanSyncGeneration(sessionId: string): number;
  planSyncGeneration(sessionId: string): number;
}
