/** How the connection to an MCP server stands. */
export interface McpServerStatus {
  serverId: string;
  state: 'idle' | 'connecting' | 'ready' | 'failed';
  toolCount: number;
  toolNames?: string[];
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
  mcpOauth: McpSignInEvent;
}

/** How far a sign-in to a server has come. Each ends with "done", "cancelled" or "error". */
export type McpSignInEvent = { loginId: string; serverId: string } & (
  | { kind: 'progress'; message: string }
  /** `opened` is false where no browser could be opened: the user needs the address. */
  | { kind: 'authUrl'; url: string; opened: boolean }
  | { kind: 'done'; status: McpServerStatus }
  | { kind: 'cancelled' }
  | { kind: 'error'; message: string }
);
