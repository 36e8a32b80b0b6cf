import type { McpCatalogEntry, McpMarketSource } from '#shared/catalogues';
import type { McpMethods, McpServerRecord } from '#shared/host';
import type { Place } from '#shared/projects';
import type { LeftOutTool } from '#shared/sidecar';

type AskedOf<Method extends keyof McpMethods> = NonNullable<Parameters<McpMethods[Method]>[0]>;
type AnswerOf<Method extends keyof McpMethods> = ReturnType<McpMethods[Method]>;

/** The user's MCP servers. Each change is told with `pluginChanged` and the reason "mcp". */
export interface McpRequests {
  /** The statuses are those of the servers that are active in the current project. */
  mcpList(place?: Place): AnswerOf<'mcp.list'> & { statuses: McpServerStatus[] };
  /** An enabled server is tested then; `pluginChanged` comes once more after that. */
  mcpUpsert(server: AskedOf<'mcp.upsert'>['server']): AnswerOf<'mcp.upsert'>;
  mcpRemove(request: AskedOf<'mcp.remove'>): AnswerOf<'mcp.remove'>;
  /** A server with `toAgreeTo` can only be switched on with that as `agreedTo`. */
  mcpSetEnabled(change: AskedOf<'mcp.setEnabled'>): AnswerOf<'mcp.setEnabled'>;
  mcpSetScope(change: AskedOf<'mcp.setScope'>): AnswerOf<'mcp.setScope'>;
  mcpTransfer(move: AskedOf<'mcp.transfer'>): AnswerOf<'mcp.transfer'>;
  /** Also connects a server that is switched off, for the moment. */
  mcpTest(request: { id: string } & Place): { status: McpServerStatus };
  /** Begins a sign-in, whose steps are told by `mcpOauth`. */
  mcpOauthStart(request: { id: string } & Place): { ok: boolean; loginId: string };
  /** False when there is nothing to cancel any more. */
  mcpOauthCancel(request: { loginId?: string; id?: string }): { ok: boolean };
  /** Takes over servers from definitions written for other tools, as JSON. */
  mcpImport(request: { text: string }): {
    imported: McpServerRecord[];
    /** The code names a text of the page, where it has one. */
    failed: { id: string; code?: string; reason: string }[];
  };
  /**
   * Looks for servers in all sources; without a query, for any. The official one is always asked.
   * With `more`, answers all that was found for the query so far, and the next part.
   */
  mcpMarketSearch(request: {
    query?: string;
    sources?: McpMarketSource[];
    more?: boolean;
    /** Answers soon, without the sources that take long. */
    quick?: boolean;
  }): McpMarketSearchResult;
}

export interface McpMarketSearchResult {
  /** Each id once. Their texts were written by strangers, as were those of skills. */
  entries: McpCatalogEntry[];
  /** The names of the sources that could not be asked, or had no sensible answer. */
  failedSources: string[];
  /** Those that a quick search did not wait for. The same search brings their part later. */
  pendingSources: string[];
  /** The others have nothing more. */
  exhausted: boolean;
}

/** How the connection to an MCP server stands. */
export interface McpServerStatus {
  serverId: string;
  state: 'idle' | 'connecting' | 'ready' | 'failed';
  toolCount: number;
  toolNames?: string[];
  /** The tools that models don't get: there are too many in all, unless a service refuses them. */
  leftOut?: { toolName: string; refusedBy?: LeftOutTool }[];
  /** Why it failed, in the words of the server or of what could not reach it. */
  message?: string;
  /** In milliseconds since 1970. */
  updatedAt: number;
  /** The server wants the user to sign in. */
  authRequired?: boolean;
  /** The user has signed in, which may have run out since. */
  hasOauth?: boolean;
}

export interface McpPushes {
  mcpOauth: McpOAuthEvent;
}

/** How far a sign-in to a server has come. Each ends with "done", "cancelled" or "error". */
export type McpOAuthEvent = { loginId: string; serverId: string } & (
  | { kind: 'progress'; message: string }
  /** `opened` is false where no browser could be opened: the user needs the address. */
  | { kind: 'authUrl'; url: string; opened: boolean }
  | { kind: 'done'; status: McpServerStatus }
  | { kind: 'cancelled' }
  | { kind: 'error'; message: string }
);
