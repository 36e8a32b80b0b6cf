import { messageOf } from '#shared/errors';
import { record } from '#shared/values';

/** The longest time that a tool call waits for the user's permission. */
export const PERMISSION_TIMEOUT_MS = 120_000;

/** The platform media tool's own limit, and that of one batch of images. */
export const PLATFORM_MEDIA_TIMEOUT_MS = 1_200_000;
export const IMAGE_BATCH_TIMEOUT_MS = 950_000;

export const DEFAULT_COMMAND_TIMEOUT_MS = 60_000;
/** How long the desktop may take over a tool of a plugin or an MCP server. */
export const DESKTOP_TOOL_DISPATCH_TIMEOUT_MS = 150_000;
export const STREAM_IDLE_TIMEOUT_MS = 180_000;
export const COMPACTION_SUMMARY_MAX_RETRIES = 3;

const DEFAULT_RPC_TIMEOUT_MS = 130_000;
/** What an answer may take on top of the work itself. */
const ANSWER_BUFFER_MS = 10_000;
const TOOL_QUEUE_WAIT_MS = 30_000;
const COMPACTION_RETRY_BUDGET_MS = 14_000;
const CONFIG_SYNC_TIMEOUT_MS = 1_800_000;
const MAX_TIMER_DELAY_MS = 2 ** 31 - 1;

const COMPACT_TIMEOUT_MS =
  (1 + COMPACTION_SUMMARY_MAX_RETRIES) * STREAM_IDLE_TIMEOUT_MS +
  COMPACTION_RETRY_BUDGET_MS +
  ANSWER_BUFFER_MS;

/** A call that waits for a permission, for `queueWaitMs`, and then runs for `runMs`. */
const toolTimeout = (runMs: number, queueWaitMs: number) =>
  Math.min(MAX_TIMER_DELAY_MS, PERMISSION_TIMEOUT_MS + queueWaitMs + runMs + ANSWER_BUFFER_MS);

/** The limit of a tool call that brings a time-out of its own; `fallbackMs` when it has none. */
export function executionRpcTimeoutMs(
  executionTimeoutMs: unknown,
  fallbackMs: number,
  queueWaitMs = 0,
): number {
  return typeof executionTimeoutMs === 'number' &&
    Number.isFinite(executionTimeoutMs) &&
    executionTimeoutMs > 0
    ? toolTimeout(Math.ceil(executionTimeoutMs), queueWaitMs)
    : fallbackMs;
}

/** Tools that host-core hands back to the desktop to run. */
export function isDesktopDispatchedTool(toolName: unknown): boolean {
  return typeof toolName === 'string' && /^(?:plugin_|mcp_)/.test(toolName);
}

/** How long a call to host-core or the sidecar may wait for its answer. */
export function rpcTimeoutMs(method: string, params?: unknown): number {
  if (method === 'agent.compact') return COMPACT_TIMEOUT_MS;
  if (method === 'configSync.syncNow') return CONFIG_SYNC_TIMEOUT_MS;
  if (method !== 'tools.execute') return DEFAULT_RPC_TIMEOUT_MS;

  const { toolName, timeoutMs } = record(params) ?? {};
  if (toolName === 'PlatformMedia') {
    return toolTimeout(PLATFORM_MEDIA_TIMEOUT_MS, TOOL_QUEUE_WAIT_MS);
  }
  if (toolName === 'GenerateImages') return toolTimeout(IMAGE_BATCH_TIMEOUT_MS, TOOL_QUEUE_WAIT_MS);
  if (isDesktopDispatchedTool(toolName)) {
    const fallback = toolTimeout(DESKTOP_TOOL_DISPATCH_TIMEOUT_MS, TOOL_QUEUE_WAIT_MS);
    return executionRpcTimeoutMs(timeoutMs, fallback, TOOL_QUEUE_WAIT_MS);
  }
  if (toolName === 'Bash') {
    return executionRpcTimeoutMs(timeoutMs, toolTimeout(DEFAULT_COMMAND_TIMEOUT_MS, 0));
  }
  return DEFAULT_RPC_TIMEOUT_MS;
}

const TIMEOUT_PREFIXES = [
  'host RPC timeout: ',
  'sidecar RPC timeout: ',
  'parent host proxy RPC timeout: ',
];

/** Whether an answer was lost, and so the work may have been done all the same. */
export function isRpcTimeoutError(error: unknown): boolean {
  return TIMEOUT_PREFIXES.some((prefix) => messageOf(error).startsWith(prefix));
}
