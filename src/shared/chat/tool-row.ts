import { factsOf, leavesNothing } from '#shared/tools';
import { record, trimmed } from '#shared/values';
import type { AgentEvent } from './events.ts';
import type { TranscriptMessage } from './records.ts';

/** The facts that only the start of a tool call tells. */
export interface ToolStart {
  toolName: string;
  args: unknown;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** Grows with each call that begins. */
  callPlace?: number;
  /** Of a subagent's call: the call that runs the subagent, and its name. */
  parentToolCallId?: string;
  agentName?: string;
}

const timeOf = (milliseconds: number) => new Date(milliseconds).toISOString();

/** The members of a row that say which call it shows. */
export function callMembers({ toolName, args, callPlace, parentToolCallId, agentName }: ToolStart) {
  return {
    toolName,
    toolArgs: args,
    ...(callPlace !== undefined && { callPlace }),
    ...(parentToolCallId && { parentToolCallId }),
    ...(agentName && { agentName }),
  };
}

/** The row that a tool call leaves in the transcript. `endedAt` counts in milliseconds. */
export function endedToolRow(
  {
    toolCallId,
    result,
    isError,
    toolUsage,
  }: Omit<Extract<AgentEvent, { type: 'tool_end' }>, 'type'>,
  endedAt: number,
  start: ToolStart | undefined,
): TranscriptMessage {
  return {
    id: toolCallId,
    role: 'tool',
    content: typeof result === 'string' ? result : (JSON.stringify(result) ?? ''),
    createdAt: timeOf(start?.startedAt ?? endedAt),
    status: 'complete',
    toolCallId,
    toolStatus: isError ? 'error' : 'success',
    toolResult: result,
    toolCompletedAt: timeOf(endedAt),
    isError,
    ...(toolUsage && { toolUsage }),
    ...(start && {
      ...callMembers(start),
      toolDurationMs: Math.max(0, endedAt - start.startedAt),
    }),
  };
}

/** For the model, when nobody knows how far a call has come. */
const MAY_HAVE_TAKEN_EFFECT =
  'It may have taken effect. Look at what is there before you do it again.';

/** A call that did not come to its end. */
interface CutOffCall {
  /** What has ended it. */
  why: string;
  /** What it had last shown of its work. */
  shown?: unknown;
  /** It changes nothing by itself. */
  isHarmless?: boolean;
  errorCode?: string | undefined;
}

/**
 * What model and transcript are told in place of a result: all that is known. A delegation is found
 * again by its id.
 */
export function cutOffResult({ why, shown, isHarmless, errorCode = 'TOOL_ABORTED' }: CutOffCall) {
  const known = record(shown) ?? {};
  const delegationId = trimmed(known.delegationId);
  const canGoOn = `${delegationId} may have changed something. Task with \`resume\` has it go on.`;
  const effect = delegationId ? canGoOn : !isHarmless && MAY_HAVE_TAKEN_EFFECT;
  const error = [why, effect].filter(Boolean).join(' ');
  const [stdout, stderr] = [trimmed(known.stdout), trimmed(known.stderr)];
  // How long it took stands in the row itself, and how far it came in those of its steps.
  const ended = delegationId && { status: 'aborted', startedAt: undefined, turns: undefined };
  return {
    text: [stdout, stderr && `stderr:\n${stderr}`, error].filter(Boolean).join('\n\n'),
    details: { ...known, ...ended, error, code: errorCode },
    errorCode,
  };
}

const INTERRUPTED = 'This was interrupted when the application lost the agent.';

/** The row of a call whose end nobody will tell. Without a time, it may have ended at once. */
export function interruptedToolRow(
  toolCallId: string,
  start: ToolStart,
  shown?: unknown,
  endedAt = start.startedAt,
): TranscriptMessage {
  const isHarmless = leavesNothing(factsOf(start.toolName));
  const { text, ...more } = cutOffResult({ why: INTERRUPTED, shown, isHarmless });
  const result = { content: [{ type: 'text', text }], ...more };
  return endedToolRow({ toolCallId, result, isError: true }, endedAt, start);
}
