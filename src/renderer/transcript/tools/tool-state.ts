import type { TranscriptMessage } from '#shared/chat';
import { record } from '#shared/values';
import { toolResultRecord, toolResultValue } from './tool-result.ts';

/** How a command went, by its exit code where it has one. */
export type RunOutcome = 'running' | 'denied' | 'ok' | 'failed' | 'unknown';

export function runOutcome(message: TranscriptMessage): RunOutcome {
  const { toolStatus } = message;
  if (toolStatus === 'running' || toolStatus === 'denied') return toolStatus;
  const result = record(toolResultValue(message));
  if (result && 'exitCode' in result) return result.exitCode === 0 ? 'ok' : 'failed';
  if (toolStatus === 'error') return 'failed';
  return toolStatus === 'success' ? 'ok' : 'unknown';
}

/** The state of a call. "denied" and "stopped" are no faults of its own. */
export type ToolState = 'running' | 'done' | 'failed' | 'denied' | 'stopped';

/** Codes of calls that were refused, or not answered in time. */
const REFUSALS: unknown[] = ['TOOL_DENIED', 'PERMISSION_DENIED', 'PERMISSION_TIMEOUT'];

export function toolState(message: TranscriptMessage): ToolState {
  const { toolStatus, status, isError } = message;
  if (toolStatus === 'running' || toolStatus === 'denied') return toolStatus;
  const { code } = toolResultRecord(message);
  if (REFUSALS.includes(code)) return 'denied';
  if (status === 'aborted' || code === 'TOOL_ABORTED') return 'stopped';
  return toolStatus === 'error' || isError || runOutcome(message) === 'failed' ? 'failed' : 'done';
}
