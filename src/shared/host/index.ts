/** The contract between the desktop and its store: host-core's answers and notifications. */
export type * from './client.ts';
export type * from './collaboration-methods.ts';
export type * from './config-sync-methods.ts';
export { type EditBlock, parseEditBlocks } from './edit-blocks.ts';
export type * from './extension-methods.ts';
export type * from './market-methods.ts';
export { isBuiltinMarvaneMcp, MARVANE_MCP, MARVANE_MCP_ID, MARVANE_MCP_URL } from './marvane.ts';
export type * from './mcp-methods.ts';
export type * from './methods.ts';
export type * from './notifications.ts';
export { normalizePlanChange } from './plan-change.ts';
export type * from './plugin-methods.ts';
export type * from './plugin-session-methods.ts';
export type * from './session-methods.ts';
export { ignoredArguments, refusedArguments } from './tool-arguments.ts';
export type * from './tools.ts';
