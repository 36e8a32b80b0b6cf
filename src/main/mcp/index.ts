/** The MCP servers of the user, and the client of a single one, which plugins use, too. */
export {
  createMcpServerClient,
  type McpClientOptions,
  type McpServerClient,
} from './client/client.ts';
export type { McpToolInfo } from './client/tool-list.ts';
export { probedLoginPath, userLookupPath } from './launch/environment.ts';
export { findNpm, type NpmTool } from './launch/npm.ts';
export { createMcpOAuthManager, type McpOAuthManager } from './oauth/manager.ts';
export { renderSignInPage } from './oauth/page.ts';
export { mcpImportId, readForeignServer } from './pasted-servers.ts';
export { registerMcpIpc } from './requests.ts';
export { marvaneCredential } from './runtime/marvane.ts';
export { createUserMcpRuntime, type UserMcpRuntime, type UserMcpTool } from './runtime/runtime.ts';
