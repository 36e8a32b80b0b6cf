import type { ActivationScope, Place, ScopedItem } from '#shared/projects';

/** An MCP server that the user has set up, with the values of its variables and headers. */
export type McpServerRecord = ScopedItem & {
  id: string;
  label: string;
  description?: string;
  /**
   * Set for a server that came with a project until the user has agreed to it. It does not run
   * before. Who shows its command or address, and is told to go on, passes this on to
   * `mcp.setEnabled` as `agreedTo`.
   */
  toAgreeTo?: string;
  /**
   * The working folder of the server's program: the project that it is kept with, or else the
   * user's home.
   */
  folder?: string;
} & (
    | { transport: 'stdio'; command: string; args?: string[]; env?: Record<string, string> }
    | { transport: 'http'; url: string; headers?: Record<string, string> }
  );

/** A file among those of the servers that defines none, so that somebody has to mend it. */
export interface McpMisfit {
  /** Its name in the folder. */
  file: string;
  reason: string;
}

export interface McpMethods {
  'mcp.list': (params?: Place) => { servers: McpServerRecord[]; misfits?: McpMisfit[] };
  /**
   * Those that work in a project, each id once; null asks for those that need none. The order never
   * changes.
   */
  'mcp.active': (params: { projectPath: string | null }) => { servers: McpServerRecord[] };
  /** Saves a server, whether its id is new or not. Saving one of a project also agrees to it. */
  'mcp.upsert': (params: { server: McpServerRecord & Place }) => { server: McpServerRecord };
  'mcp.remove': (params: { id: string } & Place) => { ok: boolean };
  /** Fails with "SERVER_CHANGED" where the server has changed since the user looked at it. */
  'mcp.setEnabled': (params: { id: string; enabled: boolean; agreedTo?: string } & Place) => {
    server: McpServerRecord;
  };
  'mcp.setScope': (params: { id: string; scope: ActivationScope }) => { server: McpServerRecord };
  /** Under a new id where the old one is taken. */
  'mcp.transfer': (params: { id: string; from: Place; to: Place }) => { server: McpServerRecord };
}
