import { mcpError } from './transport.ts';

export const callAborted = () => mcpError('TOOL_ABORTED', 'mcp tool call aborted');

/** Settles with the work, or fails as soon as the call is cancelled. The work goes on for others. */
export async function unlessAborted<Result>(
  work: () => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  if (!signal) return work();
  if (signal.aborted) throw callAborted();
  let cancel = () => {};
  const cancelled = new Promise<never>((_, reject) => {
    cancel = () => reject(callAborted());
    signal.addEventListener('abort', cancel);
  });
  return Promise.race([work(), cancelled]).finally(() =>
    signal.removeEventListener('abort', cancel),
  );
}
