import type { PermissionMode, SessionMode } from '#shared/chat';

/** A tool as the model is told of it. */
export interface ToolDefinition {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters: Record<string, unknown>;
  risk: 'low' | 'medium' | 'high';
}

export interface ToolCall {
  sessionId: string;
  toolCallId: string;
  toolName: string;
  args: unknown;
  turnId?: string;
  mode?: SessionMode;
  /** The permission mode of this turn, when it allows less than the session's. */
  permissionMode?: PermissionMode;
  /**
   * Limit of the run itself, without the wait for a permission. Callers copy it from the
   * arguments of a "Bash" call, since their own wait for the answer depends on it.
   */
  timeoutMs?: number;
  /** Id of the shell that the turn's commands are written for. */
  commandShell?: string;
  /** Id of what the calling agent remembers: a file counts as read only within it. */
  memory?: string;
  /** Whether the model that calls can look at pictures. Only then a result holds some. */
  supportsVision?: boolean;
}

export interface ToolPicture {
  mimeType: string;
  /** Base64. */
  data: string;
}

/** The result of a tool call. A refusal or a failure is a result too, never an error. */
export interface ToolResult {
  ok: boolean;
  isError: boolean;
  /** The text for the model. */
  content: string;
  /** Pictures for the model. The transcript keeps none of them. */
  pictures?: ToolPicture[];
  errorCode?: string;
  /** Details for the transcript; their members depend on the tool. */
  details?: ToolResultDetails;
}

/** Members that the transcript knows, whichever tool sets them. */
export interface ToolResultDetails {
  /** What a call of a plugin's tool was about, where its arguments don't tell. */
  subject?: string;
  path?: string;
  /** Which folder `path` belongs to. */
  root?: 'workspace' | 'scratch' | 'outside';
  content?: string;
  /** Of a read: the first line, counted from 0, and how many were read. */
  offset?: number;
  lineCount?: number;
  files?: string[];
  matches?: { path: string; line: number; text: string }[] | string[];
  /** How many lines match in a file, where there are too many to name each. */
  counts?: { path: string; count: number }[];
  count?: number;
  replacements?: number;
  warnings?: string[];
  stdout?: string;
  stderr?: string;
  exitCode?: number | null;
  bytes?: number;
  fileBytes?: number;
  truncated?: boolean;
  notice?: string;
  error?: string;
  code?: string;
  review?: WorkspaceChangeReview;
}

/** The change that one call made to a file of the project, and whether it can be taken back. */
export interface WorkspaceChangeReview {
  version: 1;
  snapshotId: string;
  /** The tool row that shows the change. */
  messageId: string;
  path: string;
  operation: 'write' | 'edit' | 'delete';
  status: 'added' | 'modified' | 'deleted';
  state: 'active' | 'rolledBack';
  additions: number;
  deletions: number;
  hunks: DiffHunk[];
  binary?: true;
  truncated?: true;
  reversible: boolean;
}

export interface DiffHunk {
  header: string;
  lines: { type: 'add' | 'del' | 'context'; text: string }[];
}

export interface ToolMethods {
  'tools.list': (params?: { sessionId?: string; mode?: SessionMode }) => {
    tools: ToolDefinition[];
  };
  /** Asks for the user's permission where the session requires it, then runs the tool. */
  'tools.execute': (params: ToolCall) => ToolResult;
  /** Ends one running call, or all of the session; each answers "TOOL_ABORTED". */
  'tools.abort': (params: { sessionId: string; toolCallId?: string }) => { aborted: number };
  /** Gives up a call that still waits for the user's leave. One that runs goes on. */
  'tools.withdraw': (params: { sessionId: string; toolCallId: string }) => { withdrawn: boolean };
  /** Names the variables that lead the agent's commands into the network, in place of the last. */
  /** `isScripted`: a script of the system chooses the proxy for each address. */
  'tools.setProxy': (params: {
    variables: Record<string, string | undefined>;
    isScripted?: boolean;
  }) => { ok: boolean };
  /** Names the folders in which the agent's commands find programs. */
  'tools.setPath': (params: { path: string }) => { ok: boolean };
  'review.rollback': (params: { sessionId: string; snapshotId: string }) => {
    status: 'rolledBack' | 'alreadyRolledBack' | 'conflict' | 'unavailable';
  };
}
