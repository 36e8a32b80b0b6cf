import type {
  AgentEventEnvelope,
  AgentPromptRequest,
  AgentPromptResult,
  AgentStatus,
  AskAnswers,
  PermissionDecision,
} from '#shared/chat';

export interface ChatRequests {
  agentPrompt(request: AgentPromptRequest): AgentPromptResult;
  agentAbort(request: { sessionId: string; turnId?: string }): { aborted?: boolean };
  agentGetStatus(sessionId: string): { status: AgentStatus & { sessionId: string } };
  toolResolvePermission(request: { requestId: string; decision: PermissionDecision }): unknown;
  askToolResolve(request: { sessionId: string; requestId: string; answers: AskAnswers }): unknown;
}

export interface ChatPushes {
  agentMessage: AgentEventEnvelope;
}
