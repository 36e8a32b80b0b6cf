import { untilAborted } from '#shared/waiting';
import { mcpError } from './transport.ts';

export const callAborted = () => mcpError('TOOL_ABORTED', 'mcp tool call aborted');

/** Does the work unless the call is cancelled, and waits for it until then. It goes on for others. */
export async function unlessAborted<Result>(
  work: () => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  if (!signal) return work();
  if (signal.aborted) throw callAborted();
  return untilAborted(work(), signal, callAborted);
}
