import type {
  AskAnswers,
  PermissionDecision,
  PermissionMode,
  PromptAttachment,
  SessionMode,
  SessionRecord,
  ToolPermissionRequest,
} from '#shared/chat';
import type { QueueRecord } from '#shared/host';
import type { RacpTurn } from '#shared/racp';

/** The content of a turn's prompt. */
export interface TurnInput {
  text: string;
  /** The message of another session that the turn delivers. */
  sessionMessageId?: string;
  attachments?: PromptAttachment[];
  /** The id that the message has from its sender on. */
  messageId?: string;
}

export interface PromptRequest extends Omit<TurnInput, 'text'> {
  sessionId: string;
  content: string;
  /** The turn's record in the queue store: it goes in the same step in which the text is stored. */
  queuedId?: string;
  /** True for a turn that was ready to wait, whether it had to or not. */
  mayHaveWaited?: true;
  /** See `TranscriptMessage`. */
  interrupts?: true;
  /** The permission mode with which the turn was admitted; it must not do more. */
  effectivePermissionMode: PermissionMode;
}

export interface SteerRequest extends Omit<TurnInput, 'text'> {
  sessionId: string;
  turnId: string;
  content: string;
}

/** The program that runs the agent. Turns have ids of its own there. */
export interface AgentRuntimePort {
  /** Answers when the agent has taken the turn. "AGENT_BUSY" when another came first. */
  prompt(request: PromptRequest): Promise<{ turnId: string }>;
  /** Says something to the running turn. Never fails. */
  steer(request: SteerRequest): Promise<{ accepted: boolean }>;
  stop(sessionId: string): Promise<{ requested: boolean }>;
  abort(sessionId: string, turnId?: string): Promise<void>;
  respondInput(answer: {
    sessionId: string;
    requestId: string;
    answers: AskAnswers;
  }): Promise<void>;
  /** While true no turn can start; the engine is kicked when that changes. */
  isBusy(sessionId: string): boolean;
}

export interface ContractDecision {
  proposalId: string;
  sessionId: string;
  action: 'approve' | 'reject';
  permissionMode?: PermissionMode;
  version?: number;
}

/** Brings the answers to approvals to the agent. */
export interface ApprovalsPort {
  resolveTool(requestId: string, decision: PermissionDecision): Promise<void>;
  /** Of a plan or a goal. */
  resolveContract(decision: ContractDecision): Promise<void>;
  listPendingTools(sessionId: string): Promise<ToolPermissionRequest[]>;
}

export interface SessionSummary
  extends Pick<
    SessionRecord,
    'id' | 'title' | 'projectId' | 'permissionMode' | 'planningState' | 'createdAt' | 'updatedAt'
  > {
  mode: SessionMode;
  /** The name of the folder that the session works in. */
  workspaceLabel?: string;
  /** The user has put it away, or the whole project. */
  isArchived?: boolean;
}

export interface SessionsPort {
  /** Null for a session that is unknown or out of reach. */
  get(sessionId: string): Promise<SessionSummary | null>;
}

/** Keeps the queues over restarts. */
export interface QueueStore {
  /** All queues, each in its order of delivery. */
  list(): Promise<QueueRecord[]>;
  push(record: Omit<QueueRecord, 'priority' | 'createdAt'>): Promise<void>;
  /** Whether the session still has it. Fails when that cannot be told now. */
  has(sessionId: string, id: string): Promise<boolean>;
  /** Answers whether it was there. */
  remove(id: string): Promise<boolean>;
  /** Puts it behind those that were moved to the front before; answers its place among them. */
  prioritize(id: string): Promise<number | undefined>;
  /** Takes a prompt's priority away. It stays before all that were never moved to the front. */
  demote(id: string): Promise<void>;
  reorder(id: string, direction: 'up' | 'down'): Promise<boolean>;
}

/** A waiting turn, with its content. */
export interface QueueEntry extends Omit<TurnInput, 'text'> {
  turn: RacpTurn;
  content: string;
  /** Set on turns that were moved to the front, in the order of the moves. */
  priority?: number;
}

export interface TurnPorts {
  runtime: AgentRuntimePort;
  sessions: SessionsPort;
  queueStore: QueueStore;
  /** Gets the whole queue of the session after each change. */
  onQueueChange(sessionId: string, entries: QueueEntry[]): void;
  /** A turn from the queue could not start. Who asks for one at once gets the error itself. */
  onStartFailed?(sessionId: string, error: unknown): void;
}
