import type { ActivationScope, ScopedItem } from '#shared/projects';

/** Where something of the user is kept: for all projects, or with one of them. */
export interface ItemPlace {
  level?: 'global' | 'project';
  projectPath?: string;
}

/** An MCP server that the user has set up, with the values of its variables and headers. */
export type McpServerRecord = ScopedItem & {
  id: string;
  label: string;
  description?: string;
} & (
    | { transport: 'stdio'; command: string; args?: string[]; env?: Record<string, string> }
    | { transport: 'http'; url: string; headers?: Record<string, string> }
  );

export interface McpMethods {
  'mcp.list': (params?: ItemPlace) => { servers: McpServerRecord[] };
  /** Those that work in a project; null asks for those that need none. The order never changes. */
  'mcp.active': (params: { projectPath: string | null }) => { servers: McpServerRecord[] };
  'mcp.upsert': (params: { server: McpServerRecord & ItemPlace }) => { server: McpServerRecord };
  'mcp.remove': (params: { id: string } & ItemPlace) => { ok: boolean };
  'mcp.setEnabled': (params: { id: string; enabled: boolean } & ItemPlace) => {
    server: McpServerRecord;
  };
  'mcp.setScope': (params: { id: string; scope: ActivationScope }) => { server: McpServerRecord };
}
