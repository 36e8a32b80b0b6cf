import type {
  PermissionMode,
  SessionMode,
  SessionRecord,
  SessionThinkingLevel,
  SessionWindow,
  SessionWindowRequest,
} from '#shared/chat';

export interface SessionRequests {
  sessionList(): { sessions: SessionRecord[] };
  sessionCreate(request: {
    title?: string;
    mode?: SessionMode;
    thinkingLevel?: SessionThinkingLevel;
    permissionMode?: PermissionMode;
    providerId?: string;
    modelId?: string;
    projectPath?: string;
  }): { session: SessionRecord };
  sessionGet(request: SessionWindowRequest): { session?: SessionWindow | null };
}

export interface SessionPushes {
  sessionsChanged: {
    reason: string;
    selectSessionId?: string;
    projectPath?: string | null;
    pluginId?: string;
  };
}
