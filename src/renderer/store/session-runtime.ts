import type { ToolStart } from '#shared/chat';
import type { SessionConfiguration } from '#shared/host';
import { createNavigationTokens, type NavigationTokens } from './navigation/navigation-tokens.ts';
import { createMainProject, type MainProject } from './projects/main-project.ts';
import { SessionMap, SessionMaps } from './session-maps.ts';
import {
  createTranscripts,
  type Transcripts,
  type TranscriptsOptions,
} from './transcripts/transcripts.ts';

const MAX_TOOL_STARTS = 512;

/**
 * State that the slices share beside the store's. Changing it draws nothing anew; it lives as long
 * as the page.
 */
export interface SessionRuntime extends NavigationTokens {
  readonly transcripts: Transcripts;
  readonly mainProject: MainProject;
  /** Maps made with this forget a session's entry when the session goes. */
  readonly sessionMaps: SessionMaps;
  /**
   * Requests for a new session, by `newSessionScopeKey`. Each answers the session, or null when the
   * user went elsewhere before it was made.
   */
  readonly pendingNewSessionRequests: Map<string, Promise<string | null>>;
  /** How many ends of turns each session has told. */
  readonly turnEnds: SessionMap<number>;
  /** Changes that wait for the end of a turn, and those on their way. */
  readonly pendingSessionConfigurations: SessionMap<SessionConfiguration>;
  readonly sessionConfigurationFlushes: SessionMap<Promise<void>>;
  recordToolStart(toolCallId: string, start: ToolStart): void;
  getToolStart(toolCallId: string): ToolStart | undefined;
  removeToolStart(toolCallId: string): void;
  /** A plan that was read before the number rose is out of date. */
  nextPlanSyncGeneration(sessionId: string): number;
  planSyncGeneration(sessionId: string): number;
  /** The highest number of all sessions. */
  latestPlanSyncGeneration(): number;
}

export function createSessionRuntime(
  options: Omit<TranscriptsOptions, 'sessionMaps'>,
): SessionRuntime {
  const toolStarts = new Map<string, ToolStart>();
  const sessionMaps = new SessionMaps();
  const planSyncGenerations = new SessionMap<number>(sessionMaps);
  let latestPlanSyncGeneration = 0;

  return {
    ...createNavigationTokens(),
    transcripts: createTranscripts({ ...options, sessionMaps }),
    mainProject: createMainProject(),
    sessionMaps,
    pendingNewSessionRequests: new Map(),
    turnEnds: new SessionMap(sessionMaps),
    pendingSessionConfigurations: new SessionMap(sessionMaps),
    sessionConfigurationFlushes: new SessionMap(sessionMaps),
    recordToolStart(toolCallId, start) {
      const [oldest] = toolStarts.keys();
      if (toolStarts.size >= MAX_TOOL_STARTS && oldest !== undefined) toolStarts.delete(oldest);
      toolStarts.set(toolCallId, start);
    },
    getToolStart: (toolCallId) => toolStarts.get(toolCallId),
    removeToolStart: (toolCallId) => void toolStarts.delete(toolCallId),
    nextPlanSyncGeneration(sessionId) {
      latestPlanSyncGeneration += 1;
      planSyncGenerations.set(sessionId, latestPlanSyncGeneration);
      return latestPlanSyncGeneration;
    },
    planSyncGeneration: (sessionId) => planSyncGenerations.get(sessionId) ?? 0,
    latestPlanSyncGeneration: () => latestPlanSyncGeneration,
  };
}

/** A later change laid over one that still waits. Members that are not given stay. */
export function mergeSessionConfiguration(
  earlier: SessionConfiguration | undefined,
  patch: SessionConfiguration,
): SessionConfiguration {
  const given = Object.entries(patch).filter(([, value]) => value !== undefined);
  return earlier ? { ...earlier, ...Object.fromEntries(given) } : patch;
}
