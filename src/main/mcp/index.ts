import { notAvailableYet } from '#main/core';
import type { ContributedFacts } from '#shared/tools';

export { McpCallRegistry } from './client/calls.ts';
export {
  createMcpClient,
  type McpAuditEntry,
  type McpClient,
  type McpClientOptions,
} from './client/client.ts';
export type { McpToolInfo } from './client/tool-list.ts';

export interface McpTool extends ContributedFacts {
  /** "mcp_…": unique among all servers. */
  fullName: string;
  serverId: string;
  toolName: string;
  description: string;
  schema?: Record<string, unknown>;
}

/** The MCP servers that the user set up. */
export interface UserMcpRuntime {
  /** Takes the place of the former records; servers that went or changed are closed. */
  setRecords(servers: unknown[]): void;
  /** Connects the servers of a project. One that fails has no tools, and says why elsewhere. */
  toolsForProject(projectPath: string | null): Promise<McpTool[]>;
  callTool(
    fullName: string,
    args: unknown,
    projectPath?: string,
    sessionId?: string,
  ): Promise<unknown>;
  cancelSessionCalls(sessionId: string): void;
  disposeAll(): Promise<void>;
}

/** Until servers can be connected, none has a tool. */
export function createUserMcpRuntime(): UserMcpRuntime {
  return {
    setRecords() {},
    toolsForProject: async () => [],
    callTool: () => Promise.reject(notAvailableYet('The tool of an MCP server')),
    cancelSessionCalls() {},
    disposeAll: async () => {},
  };
}
