import type { AppError } from '#shared/errors';
import type {
  PermissionMode,
  ProposalKind,
  SessionMode,
  SessionThinkingLevel,
  ThinkingLevel,
} from './modes.ts';

/** The abilities of a model that matter to the composer. */
export interface ModelCapabilities {
  supportsReasoning: boolean;
  supportsVision: boolean;
  supportedThinkingLevels: ThinkingLevel[];
}

/**
 * A session as host-core keeps it. The capabilities are those of its model, and only on records
 * that a page gets.
 */
export interface SessionRecord extends Partial<ModelCapabilities> {
  id: string;
  title: string;
  projectId?: string;
  /** Blank means that the session has no project. */
  projectPath?: string;
  mode: SessionMode;
  permissionMode: PermissionMode;
  planningState: PlanningState;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: SessionThinkingLevel;
  createdAt: string;
  updatedAt: string;
  messageCount?: number;
  /**
   * "desktop" for host-core's own sessions, "wexa-native" for those of the agent runtime, "remote"
   * for those of another machine.
   */
  source?: string;
  /** The user's name for that machine. */
  machine?: string;
  /**
   * The rights in a session that is not host-core's own, and the reason for those that are missing.
   */
  capabilities?: { canPrompt?: boolean };
  readOnlyReason?: string;
}

export type PlanningState = 'inactive' | 'planning' | 'awaiting_approval';

/** One page of a session's transcript, with what lies around it. */
export interface SessionWindow extends SessionRecord {
  /** Oldest first. */
  messages: TranscriptMessage[];
  messageCount: number;
  /** Position of the first message of this page in the whole transcript. */
  messageStart: number;
  messageEnd: number;
  hasMoreBefore: boolean;
  hasMoreAfter: boolean;
  /** True when long texts were cut to the `contentLimit` of the read. */
  contentLimited?: boolean;
  /** The tool row of the task that the message named by `messageAround` belongs to. */
  navigationParent?: TranscriptMessage;
  /** The latest compaction of the session's context, and all of them. */
  compaction?: CompactionRecord;
  compactions?: CompactionRecord[];
}

/** Which part of a transcript to read; without any of these the whole. */
export interface SessionWindowRequest {
  id: string;
  /** At most so many messages: the newest, or those next to the named one. */
  messageLimit?: number;
  /** Cut texts longer than this many characters. */
  contentLimit?: number;
  /** The messages before this position. */
  messageBefore?: number;
  /** The messages around the one with this id. */
  messageAround?: string;
}

/** A compaction as host-core stores it: everything up to `throughMessageId` is now the summary. */
export interface CompactionRecord {
  id: string;
  throughMessageId?: string;
  summary?: string;
  createdAt?: string;
  details?: {
    /** Counts the compactions of a session, from 1. */
    generation?: number;
    /** "fresh_window" starts over without a summary. */
    strategy?: 'summary' | 'fresh_window';
    /** Set when no summary could be made, and only the newest messages were kept. */
    fallback?: 'retained_tail';
    /** About how many tokens the messages and their summary take since, and how many went. */
    contextTokens?: number;
    freedTokens?: number;
  };
}

/** A compaction as the transcript shows it. */
export interface CompactionMark {
  id: string;
  throughMessageId?: string;
  generation: number;
  summaryTokens: number;
  summarized: boolean;
  fallback?: 'retained_tail';
  summary?: string;
  createdAt?: string;
  /** About how many tokens the messages and their summary take since, and how many went. */
  contextTokens?: number;
  freedTokens?: number;
}

export interface TokenUsage {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
  reasoningTokens?: number;
}

/** The room that a tool call takes in the model's context. */
export interface ToolTokenUsage {
  argumentTokens: number;
  resultTokens: number;
  totalTokens: number;
  /** Guessed from the length of its texts. */
  estimated?: boolean;
}

export interface MessageAttachment {
  kind: 'image' | 'file';
  name: string;
  /** "attachments/<sha256>" for an image, the given path for a file; both can be sent again. */
  ref: string;
  mimeType?: string;
  size?: number;
  /** How the text that the agent reads names the file. */
  agentPath?: string;
}

/** The place of a skill's name in a prompt: offsets in UTF-16 units, `end` exclusive. */
export interface SkillMention {
  start: number;
  end: number;
  id: string;
}

/** The session that a delivered prompt came from. */
export interface CollaborationOrigin {
  messageId: string;
  sourceSessionId: string;
  sourceTitle: string;
  targetSessionId: string;
  kind: string;
  replyToMessageId?: string;
}

/** "interrupted" is a turn that the application did not live to see the end of. */
export interface TurnEnd {
  status: 'aborted' | 'error' | 'interrupted';
  errorCode?: string;
}

/** One row of a transcript. The groups after `agentName` belong to one role each. */
export interface TranscriptMessage {
  /** Unique within the session; a tool row carries its tool call id. */
  id: string;
  role: 'user' | 'assistant' | 'tool';
  content: string;
  createdAt: string;
  status: 'streaming' | 'complete' | 'error' | 'aborted';
  turnId?: string;
  /** On the last message of a turn that did not end well. */
  turnEnd?: TurnEnd;
  /** On rows of a subagent: the tool call that runs it, and its name. */
  parentToolCallId?: string;
  agentName?: string;

  attachments?: MessageAttachment[];
  /** The text as typed, when `content` is its expansion. */
  command?: string;
  skillMentions?: SkillMention[];
  sessionMessage?: CollaborationOrigin;
  /** The message was put into a turn that already ran. */
  steering?: true;
  /** The prompt was sent to be planned, not done. */
  planning?: ProposalKind;
  /** The work before it has ended early, only to make room. */
  interrupts?: true;
  revisionRootId?: string;
  revisionCount?: number;
  activeRevision?: number;

  thinking?: string;
  providerId?: string;
  modelId?: string;
  usage?: TokenUsage;
  error?: AppError;
  hostedSearch?: unknown;
  /**
   * The reply as its model wants to see it again, and what the agent's program told it before that.
   * Only the agent gets it.
   */
  replay?: unknown;
  responseDurationMs?: number;
  responseOutputTokens?: number;

  toolCallId?: string;
  /** Calls of one reply end in any order; this is the order in which the reply made them. */
  callPlace?: number;
  toolName?: string;
  toolArgs?: unknown;
  toolStatus?: 'running' | 'success' | 'error' | 'denied';
  toolResult?: unknown;
  toolUsage?: ToolTokenUsage;
  toolCompletedAt?: string;
  toolDurationMs?: number;
  isError?: boolean;
}

/** Says which of several versions of a prompt the transcript now shows. */
export interface TranscriptRevision {
  rootUserId: string;
  revisionCount: number;
  activeRevision: number;
}

/** The transcript once another version of a prompt stands in it. */
export interface ActivatedRevision {
  /** Its newest messages, when all of them would be too much at once. */
  messages: TranscriptMessage[];
  /** How many messages there are before these. */
  messageStart?: number;
}

/** A plan or goal that waits for, or has had, the user's answer. */
export interface PlanProposal {
  id: string;
  sessionId: string;
  turnId: string;
  toolCallId: string;
  kind: ProposalKind;
  status: 'pending' | 'approved' | 'rejected' | 'expired' | 'interrupted';
  title: string;
  question: string;
  /** The whole text, as the agent wrote it. */
  plan: string;
  artifact: PlanArtifact;
  version: number;
  createdAt: string;
  updatedAt: string;
  expiresAt?: string;
  /** How the user decided. */
  action?: 'approve' | 'reject';
  executionId?: string;
  executionState?: PlanExecution['state'];
}

/** The file that holds a proposal's text. */
export interface PlanArtifact {
  relativePath: string;
  sha256: string;
  sizeBytes: number;
}

/** An approved proposal on its way through the agent. */
export interface PlanExecution {
  id: string;
  proposalId: string;
  sessionId: string;
  kind: ProposalKind;
  plan: string;
  title: string;
  question: string;
  artifact: PlanArtifact;
  targetPermissionMode: PermissionMode;
  state: 'queued' | 'running' | 'completed' | 'interrupted';
}
