import type {
  AgentAbortRequest,
  AgentEventEnvelope,
  AgentPromptRequest,
  AgentPromptResult,
  AgentStatus,
  AgentSteerRequest,
  AskToolRequest,
  AskToolResolution,
  PermissionResolution,
  QueuePushRequest,
  QueueSummary,
  SentPromptRequest,
  ToolPermissionRequest,
} from '#shared/chat';
import type { HostMethods, NotificationRecord, PlanChange, PlanResolution } from '#shared/host';

export interface ChatRequests {
  agentPrompt(request: AgentPromptRequest): AgentPromptResult;
  agentSteer(request: AgentSteerRequest): { accepted?: boolean };
  /** Answers when the summary is stored. "AGENT_BUSY" while a turn runs. */
  agentCompact(request: { sessionId: string }): { accepted?: boolean };
  /** Ends the turn at once; a turn that is named must be the one that runs. */
  agentAbort(request: AgentAbortRequest): { ok?: boolean; aborted?: boolean };
  /**
   * Ends the turn at once, and takes its prompt out of the session again. False when something has
   * come of the prompt: then it stays.
   */
  agentTakeBack(request: SentPromptRequest): { takenBack: boolean };
  /** Whether the session has a prompt, said or waiting. Knows it also of one that just arrives. */
  agentFindPrompt(request: SentPromptRequest): { found: boolean };
  /** Lets the turn end at its next pause. */
  agentStop(request: { sessionId: string }): { requested?: boolean };
  agentGetStatus(sessionId: string): {
    status: AgentStatus & { sessionId: string };
    /** The requests and questions on which the agent waits for the user. */
    waiting: { permissions: ToolPermissionRequest[]; questions: AskToolRequest[] };
  };

  agentQueuePush(request: QueuePushRequest): QueueSummary;
  agentQueueList(request: { sessionId: string }): { entries: QueueSummary[] };
  /** "CONFLICT" for a prompt that has started. */
  agentQueueRemove(request: { turnId: string }): { ok: boolean };
  /** Sends it before all that were not moved to the front. */
  agentQueuePrioritize(request: { turnId: string }): { ok: boolean };
  agentQueueReorder(request: { turnId: string; direction: 'up' | 'down' }): { moved: boolean };

  /** Rewrites a draft into a clearer one. "TIMEOUT" when the model takes too long. */
  promptEnhance(request: PromptEnhanceRequest): { enhancedDraft: string };
  /** A name for a session, made from its first exchange. */
  sessionSummarizeTitle(request: SessionTitleSummaryRequest): { title: string };

  toolResolvePermission(request: PermissionResolution): { ok: boolean };
  askToolResolve(request: AskToolResolution): { ok: boolean };
  /** Of one session, or of all. */
  plansPending(request?: { sessionId?: string }): ReturnType<HostMethods['plans.pending']>;
  /** An approved plan is carried out by itself. */
  plansResolve(request: PlanResolution): ReturnType<HostMethods['plans.resolve']>;
}

export interface PromptEnhanceRequest {
  draft: string;
  sessionId?: string;
  /** The composer's model, for when the settings name none for this. */
  providerId?: string;
  modelId?: string;
}

export interface SessionTitleSummaryRequest {
  sessionId: string;
  userPrompt: string;
  assistantReply?: string;
  providerId?: string;
  modelId?: string;
}

export interface ChatPushes {
  agentMessage: AgentEventEnvelope;
  /** All that now waits in the session's queue, in the order of delivery. */
  agentQueueChanged: { sessionId: string; entries: QueueSummary[] };
  plansChanged: PlanChange;
  /** A task has ended while nobody looked. */
  notificationChanged: { notification: NotificationRecord };
}
