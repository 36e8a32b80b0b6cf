import type {
  ActivatedRevision,
  CompactionRecord,
  PermissionMode,
  PlanExecution,
  PlanningState,
  PlanProposal,
  PromptAttachment,
  ProposalKind,
  SessionMode,
  SessionRecord,
  SessionThinkingLevel,
  SessionWindow,
  SessionWindowRequest,
  TokenUsage,
  TranscriptMessage,
  TranscriptRevision,
} from '#shared/chat';

/** What the user sets of a session. */
export interface SessionConfiguration {
  title?: string;
  mode?: SessionMode;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: SessionThinkingLevel;
  permissionMode?: PermissionMode;
}

/** The place at which a transcript is cut: before a message, or before a position. */
export type CutPoint = { fromMessageId: string } | { truncateBefore: number };

/** How a turn ended. */
export type TurnStatus = 'completed' | 'aborted' | 'error';

export interface BeginTurnRequest {
  sessionId: string;
  providerId: string;
  modelId: string;
  sessionMessageId?: string;
}

export interface EndTurnRequest {
  turnId: string;
  status: TurnStatus;
  errorCode?: string;
  createNotification?: boolean;
  usage?: TokenUsage;
  /** Put the last snapshot of an unfinished reply into the transcript. */
  recoverInflight?: boolean;
}

export interface AppendMessageRequest {
  sessionId: string;
  message: TranscriptMessage;
  turnId?: string;
  /** Take the place of the session's stored message with that id, if there is one. */
  replace?: true;
  /** The queued prompt that the message was; it leaves the queue in the same step. */
  queuedId?: string;
  /** A prompt that is sent anew: the transcript is cut there in the same step. */
  inPlaceOf?: CutPoint;
}

export interface SessionMethods {
  /** Newest change first: all sessions, or those of the given ids that it knows. */
  'session.list': (params?: { ids?: string[] }) => { sessions: SessionRecord[] };
  /** Answers no session for an id that it does not know. */
  'session.get': (params: SessionWindowRequest) => { session?: SessionWindow };
  /**
   * The memory of an agent, from the oldest message on: for the main agent its own messages behind
   * the latest compaction, whose record comes along. With a `delegationId` it is all that this
   * subagent did: the row of the call that ran it, whose `toolArgs.task` is its task, then the
   * messages of that run. A delegation that took up an earlier one begins with that one's rows.
   * Empty when nothing is known of it. Tool rows have the texts of their `toolResult.content` and
   * neither `content` nor details.
   */
  'session.context': (params: { sessionId: string; delegationId?: string }) => {
    messages: TranscriptMessage[];
    compaction?: CompactionRecord;
  };
  'session.create': (
    params: SessionConfiguration & {
      projectPath?: string;
      /** "desktop" when absent. */
      source?: string;
    },
  ) => { session: SessionRecord };
  /** Copies a session up to and with the named message. "CONFLICT" while it runs. */
  'session.fork': (params: { sessionId: string; title?: string; throughMessageId?: string }) => {
    session: SessionWindow;
  };
  'session.delete': (params: { id: string }) => { ok: boolean };
  'session.rename': (params: { id: string; title: string }) => { ok: boolean };
  /** "CONFLICT" while the session runs. */
  'session.moveProject': (params: { sessionId: string; projectPath: string | null }) => {
    session: SessionRecord;
  };
  'session.configure': (params: SessionConfiguration & { id: string }) => {
    session: SessionRecord;
  };
  'session.getScratchPath': (params: { sessionId: string }) => { path: string };
  /** The folders of other sessions whose files a fork names: it may read them. */
  'session.getInheritedPaths': (params: { sessionId: string }) => { paths: string[] };
  /** Messages for a request of the same delivery that can't hold them all. */
  'session.sendAhead': (params: { delivery: string; messages: TranscriptMessage[] }) => {
    ok: boolean;
  };
  /** `imported` is false when a session of that id is stored already. */
  'session.import': (params: {
    session: Partial<SessionRecord> & { id: string; title: string };
    messages: TranscriptMessage[];
    delivery?: string;
  }) => { imported: boolean };

  /** Opens a turn. The answered id is the turn's only identity from then on. */
  'session.beginTurn': (params: BeginTurnRequest) => { turnId: string };
  'session.endTurn': (params: EndTurnRequest) => {
    /** Why the turn counts as failed, also when the agent has come to an end. */
    errorCode?: string;
    notification?: NotificationRecord;
    recovered?: TranscriptMessage;
  };
  /** Stores a message once; a second one of the same id fails with the store's own words. */
  'session.appendMessage': (params: AppendMessageRequest) => {
    ok: boolean;
    /** With `inPlaceOf`: the prompt as it is stored, with its revision. */
    message?: TranscriptMessage;
  };
  'session.appendCompaction': (params: { sessionId: string; compaction: CompactionRecord }) => {
    compaction: CompactionRecord;
  };
  /** Keeps the newest state of a reply that still streams. */
  'session.saveInflightMessage': (params: {
    sessionId: string;
    turnId: string;
    message: TranscriptMessage;
  }) => { ok: boolean };
  /**
   * Closes the turns that were open when host-core started, stores what their replies had so far,
   * and tells the inbox. Leaves alone those that the agent is still at, and, when asked again,
   * whatever has begun since.
   */
  'session.recoverInflightMessages': (params?: { runningTurns?: string[] }) => {
    recovered: number;
  };

  'session.replaceMessages': (params: {
    sessionId: string;
    messages: TranscriptMessage[];
    delivery?: string;
  }) => { ok: boolean };
  /** Takes out a prompt at the transcript's end. False when something has come of it. */
  'session.takeBackPrompt': (params: { sessionId: string; messageId: string }) => {
    takenBack: boolean;
  };
  /** Cuts the transcript, and files what was cut when it began with a prompt of the user. */
  'session.truncateFrom': (params: { sessionId: string } & CutPoint) => {
    revision?: TranscriptRevision;
  };
  'session.saveRevision': (params: {
    sessionId: string;
    rootUserId: string;
    messages: TranscriptMessage[];
    makeActive?: boolean;
  }) => TranscriptRevision;
  /** Files the messages that now stand behind the session's regenerated prompt. */
  'session.saveActiveRevision': (params: { sessionId: string }) => {
    saved?: { root?: TranscriptMessage };
  };
  'session.listRevisions': (params: { sessionId: string; rootUserId: string }) => {
    revisions: { index: number; messageCount: number; createdAt: string; active: boolean }[];
  };
  'session.activateRevision': (params: {
    sessionId: string;
    rootUserId: string;
    revisionIndex: number;
    /** The version that stands there now is deleted, and can't be shown again. */
    deletesCurrent?: boolean;
  }) => ActivatedRevision;

  'session.queueList': (params?: { sessionId?: string }) => { entries: QueueRecord[] };
  'session.queuePush': (params: Omit<QueueRecord, 'priority' | 'createdAt'>) => {
    entry: QueueRecord;
  };
  'session.queueRemove': (params: { id: string }) => { removed: boolean };
  'session.queuePrioritize': (params: { id: string }) => { entry?: QueueRecord };
  /** Takes a prompt's priority away. It stays before all that were never moved to the front. */
  'session.queueDemote': (params: { id: string }) => { ok: boolean };
  'session.queueReorder': (params: { id: string; direction: 'up' | 'down' }) => { moved: boolean };

  /** Newest first, in pages; `nextOffset` is null on the last one. */
  'search.sessions': (params: { query: string; offset?: number; limit?: number }) => {
    hits: SessionSearchHit[];
    nextOffset: number | null;
  };
  'search.context': (params: { sessionId: string; messageId: string; radius?: number }) => {
    messages: TranscriptMessage[];
  };
}

/** A prompt that waits in a session's queue. */
export interface QueueRecord {
  id: string;
  sessionId: string;
  /** The author of the request: opaque to host-core. */
  principal: unknown;
  idempotencyKey?: string;
  inputHash: string;
  content: string;
  /** The id that its message will have. */
  messageId?: string;
  sessionMessageId?: string;
  attachments?: PromptAttachment[];
  permissionMode?: PermissionMode;
  /** Set on prompts that were moved to the front, in the order of the moves. */
  priority?: number;
  createdAt: string;
}

export interface SessionSearchHit {
  session: Pick<SessionRecord, 'id' | 'title' | 'projectPath' | 'updatedAt'> & {
    archived?: boolean;
  };
  projectName?: string;
  /** True when title or project matched, not only the messages. */
  metadataMatch?: boolean;
  messageCount?: number;
  matches: { messageId: string; role: string; createdAt: string; snippet: string }[];
}

/** One entry of the inbox: a task that ended while nobody looked. */
export interface NotificationRecord {
  id: string;
  kind: 'task.completed' | 'task.failed';
  sessionId: string;
  sessionTitle?: string;
  turnId?: string;
  errorCode?: string;
  createdAt: string;
  /** Absent while unread. */
  readAt?: string;
}

/** The user's answer to a plan or goal, with the whole identity of that. */
export interface PlanResolution {
  proposalId: string;
  sessionId: string;
  turnId: string;
  toolCallId: string;
  action: 'approve' | 'reject';
  version?: number;
  targetPermissionMode?: PermissionMode;
}

export interface PlanMethods {
  /** Puts the session into planning; fails with the codes of the "PLAN_" family. */
  'plans.enter': (params: { sessionId: string; kind?: ProposalKind; turnId?: string }) => {
    state: PlanningState;
    kind: ProposalKind;
  };
  /** Stores the proposal's text as a file of the project and waits for no answer. */
  'plans.submit': (params: {
    sessionId: string;
    turnId: string;
    toolCallId: string;
    kind: ProposalKind;
    title: string;
    question: string;
    plan: string;
  }) => { proposal: PlanProposal; state: PlanningState };
  'plans.pending': (params?: { sessionId?: string }) => {
    plans: PlanProposal[];
    state?: PlanningState;
    kind?: ProposalKind;
  };
  /** The decision also stands in the result of the call that submitted it, see `submissionText`. */
  'plans.resolve': (params: PlanResolution) => {
    state: PlanningState;
    proposal: PlanProposal;
    action: 'approve' | 'reject';
    targetPermissionMode?: PermissionMode;
    execution?: PlanExecution;
  };
  /** Withdraws the session's pending proposal, so that it plans on. */
  'plans.abort': (params: { sessionId: string }) => { state: PlanningState };
  'plans.queuedExecutions': () => { executions: PlanExecution[] };
  /** Fails with "PLAN_EXECUTION_ALREADY_CLAIMED" when another turn took it. */
  'plans.claimExecution': (params: { executionId: string }) => { execution: PlanExecution };
  'plans.finishExecution': (params: {
    executionId: string;
    status: 'completed' | 'interrupted';
    errorCode?: string;
  }) => { execution?: PlanExecution };
}
