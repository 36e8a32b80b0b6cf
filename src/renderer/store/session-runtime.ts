import type { SessionConfiguration } from '#shared/ipc';
import type { DraftText } from './drafts/records.ts';
import { createNavigationTokens, type NavigationTokens } from './navigation/navigation-tokens.ts';
import {
  createTranscriptCache,
  type TranscriptCache,
  type TranscriptCacheOptions,
} from './transcripts/transcript-cache.ts';
import type { ToolStart } from './transcripts/transcript-events.ts';

const MAX_TOOL_STARTS = 512;

/** A prompt that is on its way to the agent, until its turn has ended. */
export interface SubmittedPrompt {
  /** How many messages the session showed before it. */
  messageCountBeforeSend: number;
  draft: DraftText;
  /** Made by an abort: whether the prompt went back into the composer. */
  abortResolution?: Promise<boolean>;
  resolveAbort?(restored: boolean): void;
}

/**
 * What the slices share beside the store's state. Nothing in here draws anything anew; it lives as
 * long as the page.
 */
export interface SessionRuntime extends TranscriptCache, NavigationTokens {
  /**
   * Requests for a new session, by `newSessionScopeKey`. Each answers the session that it has shown,
   * or null when the user went elsewhere meanwhile.
   */
  readonly pendingNewSessionRequests: Map<string, Promise<string | null>>;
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

export function createSessionRuntime(options: TranscriptCacheOptions): SessionRuntime {
  const toolStarts = new Map<string, ToolStart>();
  const planSyncGenerations = new Map<string, number>();
  const planSyncGeneration = (sessionId: string) => planSyncGenerations.get(sessionId) ?? 0;

  return {
    ...createTranscriptCache(options),
    ...createNavigationTokens(),
    pendingNewSessionRequests: new Map(),
    submittedComposerDrafts: new Map(),
    pendingSessionConfigurations: new Map(),
    sessionConfigurationFlushes: new Map(),
    recordToolStart(toolCallId, start) {
      const [oldest] = toolStarts.keys();
      if (toolStarts.size >= MAX_TOOL_STARTS && oldest !== undefined) toolStarts.delete(oldest);
      toolStarts.set(toolCallId, start);
    },
    getToolStart: (toolCallId) => toolStarts.get(toolCallId),
    removeToolStart: (toolCallId) => void toolStarts.delete(toolCallId),
    nextPlanSyncGeneration(sessionId) {
      const generation = planSyncGeneration(sessionId) + 1;
      planSyncGenerations.set(sessionId, generation);
      return generation;
    },
    planSyncGeneration,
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
