import type {
  CollaborationOrigin,
  PermissionMode,
  PlanExecution,
  SessionMode,
  SessionThinkingLevel,
  ThinkingLevel,
} from '#shared/chat';
import type { ApiStyle, ModelConfig } from '#shared/models';
import type { CommandShellOption } from '#shared/shells';

/** All that the sidecar must know to run a turn of a session. */
export interface SidecarParams {
  sessionId: string;
  mode: SessionMode;
  turnId?: string;
  thinkingLevel: SessionThinkingLevel;
  /** Try a failing provider again without limit. */
  infiniteProviderRetry: boolean;
  commandShell: CommandShellOption;
  /** Folders of the data directory: the session's own, and that of stored attachments. */
  scratchDir: string;
  attachmentsDir: string;
  projectPath?: string;
  customSystemPrompt?: CustomSystemPrompt;
  projectInstructions?: InstructionChain;
  projectMemory?: string;
  provider: LaunchProvider;
  pluginTools: LaunchTool[];
  pluginSkills: LaunchSkill[];
  trustedExtensions: LaunchExtension[];
  subagents: SubagentDefinition[];
  /** By "<provider key>/<model id>". */
  subagentProviders: Record<string, LaunchProvider>;
  subagentModelKeys: string[];
}

export interface LaunchProvider {
  id: string;
  name: string;
  vendorKey: string;
  baseUrl: string;
  modelId: string;
  /** Travels only inside this call; never logged, never stored. */
  apiKey: string;
  authKind: string;
  apiStyle: ApiStyle;
  headers?: Record<string, string>;
  supportsReasoning: boolean;
  supportsVision: boolean;
  supportedThinkingLevels: ThinkingLevel[];
  modelConfig?: ModelConfig;
}

/** A text that takes the place of the built-in system prompt, and one that follows it. */
export interface CustomSystemPrompt {
  replacement?: string;
  appendix?: string;
}

export interface InstructionChain {
  entries: { source: string; content: string }[];
}

export interface LaunchTool {
  name: string;
  description: string;
  parameters: Record<string, unknown>;
  risk?: 'low' | 'medium' | 'high';
  /** Values of the argument "action" that change nothing and so may run while planning. */
  planSafeActions?: string[];
}

export interface LaunchSkill {
  id: string;
  name: string;
  description: string;
}

export interface LaunchExtension {
  id: string;
  entry: string;
  label: string;
  source: 'plugin';
  root: string;
}

/** A helper agent that the main one can hand a task to. */
export interface SubagentDefinition {
  name: string;
  description: string;
  prompt: string;
  source?: 'builtin' | 'user' | 'project';
  /** Names of the tools it may use; all when absent. */
  tools?: string[];
  /** "provider/model"; the parent's model when absent. */
  model?: string;
  fallbackModels?: string[];
  thinkingLevel?: SessionThinkingLevel;
  permissionMode?: PermissionMode | 'inherit';
  maxTurns?: number;
}

export interface InlineImageAttachment {
  path: string;
  name: string;
  kind: 'image';
  mimeType: string;
  size: number;
  /** Base64. */
  data: string;
}

export interface AgentPromptParams extends SidecarParams {
  turnId: string;
  content: string;
  attachments: InlineImageAttachment[];
  userMessageId: string;
  sessionMessage?: CollaborationOrigin;
  permissionMode?: PermissionMode;
}

export interface ApprovedPlanParams extends SidecarParams {
  turnId: string;
  execution: PlanExecution;
}
