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
import type { ContributedFacts } from '#shared/tools';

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
  /** Names of the tools that the desktop runs itself and that work. */
  desktopTools: string[];
  pluginTools: LaunchTool[];
  pluginSkills: LaunchSkill[];
  trustedExtensions: LaunchExtension[];
  subagents: SubagentDefinition[];
  /** By "<provider key>/<model id>". */
  subagentProviders: Record<string, SubagentProviderRecord>;
  /** The keys of the models that the agent itself may choose for a subagent. */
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
  /** The model searches the web by itself where it wants to. */
  webSearch?: true;
  modelConfig?: ModelConfig;
}

/** The provider and model of a subagent; what is absent is the same as for the turn itself. */
export interface SubagentProviderRecord
  extends Omit<LaunchProvider, 'baseUrl' | 'authKind' | 'apiStyle' | 'supportsVision'>,
    Partial<Pick<LaunchProvider, 'baseUrl' | 'authKind' | 'apiStyle' | 'supportsVision'>> {}

/** A text that takes the place of the built-in system prompt, and one that follows it. */
export interface CustomSystemPrompt {
  replacement?: string;
  appendix?: string;
}

export interface InstructionChain {
  entries: { source: string; content: string }[];
}

/** A tool of a plugin or an MCP server, with what it says of itself. */
export interface LaunchTool extends ContributedFacts {
  name: string;
  description: string;
  parameters: Record<string, unknown>;
}

export interface LaunchSkill {
  id: string;
  name: string;
  description: string;
}

export interface LaunchExtension {
  id: string;
  pluginId: string;
  entry: string;
  label: string;
  source: 'plugin';
  root: string;
}

/** A subagent that the main one can hand a task to. */
export interface SubagentDefinition {
  name: string;
  description: string;
  prompt: string;
  source?: 'builtin' | 'user' | 'project';
  /** Names of the tools it may use. */
  tools?: string[];
  /**
   * The subagent may also use every other tool of its parent that is not reserved to the main
   * agent.
   */
  inheritTools?: boolean;
  /** The parent's model when absent. */
  model?: ModelPin;
  /** Tried in this order when the model stays out of reach. */
  fallbackModels?: ModelPin[];
  thinkingLevel?: SessionThinkingLevel;
  permissionMode?: PermissionMode | 'inherit';
  /** Longest single reply; 0 or absent leaves it to the model. */
  maxTokens?: number;
}

/** A model by the key of its provider, as users write it: "provider/model". */
export interface ModelPin {
  providerId: string;
  modelId: string;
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
  /** See `TranscriptMessage`. */
  interrupts?: true;
  permissionMode?: PermissionMode;
}

export interface ApprovedPlanParams extends SidecarParams {
  turnId: string;
  execution: PlanExecution;
}
