import { messageOf } from '#shared/errors';
import { factsOf } from '#shared/tools';
import { record } from '#shared/values';

/** The longest time that a tool call waits for the user's permission. */
export const PERMISSION_TIMEOUT_MS = 120_000;

export const STREAM_IDLE_TIMEOUT_MS = 180_000;
export const COMPACTION_SUMMARY_MAX_RETRIES = 3;

const DEFAULT_RPC_TIMEOUT_MS = 130_000;
/** Time for the answer, on top of the work itself. */
const COMMAND_RPC_BUFFER_MS = 10_000;
const TOOL_QUEUE_WAIT_MS = 30_000;
const COMPACTION_SUMMARY_RETRY_BUDGET_MS = 14_000;
const CONFIG_SYNC_RPC_TIMEOUT_MS = 1_800_000;
/** Over a slow line, and from one place after the other. */
const PLUGIN_INSTALL_TIMEOUT_MS = 1_800_000;
const MAX_TIMER_DELAY_MS = 2 ** 31 - 1;

const AGENT_COMPACT_RPC_TIMEOUT_MS =
  (1 + COMPACTION_SUMMARY_MAX_RETRIES) * STREAM_IDLE_TIMEOUT_MS +
  COMPACTION_SUMMARY_RETRY_BUDGET_MS +
  COMMAND_RPC_BUFFER_MS;

/** A call that waits for a permission, for `queueWaitMs`, and then runs for `runMs`. */
const toolTimeout = (runMs: number, queueWaitMs: number) =>
  Math.min(MAX_TIMER_DELAY_MS, PERMISSION_TIMEOUT_MS + queueWaitMs + runMs + COMMAND_RPC_BUFFER_MS);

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

/** How long a call to host-core or the sidecar may wait for its answer. */
export function rpcTimeoutMs(method: string, params?: unknown): number {
  if (method === 'agent.compact') return AGENT_COMPACT_RPC_TIMEOUT_MS;
  if (method === 'configSync.syncNow') return CONFIG_SYNC_RPC_TIMEOUT_MS;
  if (method === 'market.install' || method === 'market.applyUpdates') {
    return PLUGIN_INSTALL_TIMEOUT_MS;
  }
  if (method !== 'tools.execute') return DEFAULT_RPC_TIMEOUT_MS;

  const call = record(params) ?? {};
  const { runsIn, timeoutMs, takesTimeout } = factsOf(String(call.toolName));
  if (timeoutMs === undefined) return DEFAULT_RPC_TIMEOUT_MS;
  const queueWaitMs = runsIn === 'desktop' ? TOOL_QUEUE_WAIT_MS : 0;
  const usual = toolTimeout(timeoutMs, queueWaitMs);
  return takesTimeout ? executionRpcTimeoutMs(call.timeoutMs, usual, queueWaitMs) : usual;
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
