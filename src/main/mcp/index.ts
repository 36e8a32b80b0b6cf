/** The MCP servers of the user, and the client of a single one, which plugins use, too. */
export {
  createMcpClient,
  type McpClient,
  type McpClientOptions,
} from './client/client.ts';
export type { McpToolInfo } from './client/tool-list.ts';
export { readLoginPath, searchPath } from './launch/environment.ts';
export { findNpm, type Npm } from './launch/npm.ts';
export { mcpImportId, readForeignServer } from './pasted-servers.ts';
export { registerMcpIpc } from './requests.ts';
export { readServiceKey } from './runtime/market-data.ts';
export { createUserMcpRuntime, type McpTool, type UserMcpRuntime } from './runtime/runtime.ts';
export { renderSignInPage } from './sign-in/page.ts';
export { createMcpSignIn, type McpSignIn } from './sign-in/sign-in.ts';
