import { cutOffResult } from '#shared/chat';
import { CodedError, ErrorCodes, messageOf, stableCode } from '#shared/errors';
import { factsOf, leavesNothing } from '#shared/tools';
import { record } from '#shared/values';
import { untilAborted } from '#shared/waiting';
import type { ToolRequest } from '../context/conversation.ts';
import { type AgentTool, resultRecord, type ToolOutcome } from '../tools/tool.ts';
import type { AgentEvents } from './events.ts';
import type { MutationBudget } from './mutations.ts';

export interface CallsContext {
  tools: ReadonlyMap<string, AgentTool>;
  supportsVision: boolean;
  events: AgentEvents;
  signal: AbortSignal;
  /** Aborted when there is news for the model. */
  interrupted: AbortSignal;
  mutations: MutationBudget;
  /** Done when a call may begin that can change something. */
  untilFree(): Promise<void>;
  /** Why the model has to look up before its next call, if there is something. */
  news(): string | undefined;
}

const argumentsOf = ({ argumentsText }: ToolRequest) => record(JSON.parse(argumentsText)) ?? {};

const failed = (text: string, errorCode: string | undefined): ToolOutcome => ({
  text,
  isError: true,
  errorCode,
});

const OVER = 'This was not run, since the call before it ended the turn.';

/** The transcript has the call, too, so that the model reads the same of it after a restart. */
function skipCall(call: ToolRequest, { events }: CallsContext, why: string): ToolOutcome {
  const { id: toolCallId, name: toolName } = call;
  const outcome = failed(why, ErrorCodes.TOOL_ABORTED);
  events.emit({ type: 'tool_start', toolCallId, toolName, args: argumentsOf(call) });
  events.emit({ type: 'tool_end', toolCallId, result: resultRecord(outcome), isError: true });
  return outcome;
}

async function runCall(call: ToolRequest, context: CallsContext): Promise<ToolOutcome> {
  const { tools, supportsVision, events, signal, interrupted, mutations } = context;
  const tool = tools.get(call.name);
  const facts = tool?.facts ?? factsOf(call.name);
  const args = argumentsOf(call);
  events.emit({ type: 'tool_start', toolCallId: call.id, toolName: call.name, args });
  let shown: unknown;

  const perform = async (): Promise<ToolOutcome> => {
    if (!tool) {
      const names = [...tools.keys()].join(', ');
      const text = `There is no tool "${call.name}". Available: ${names}.`;
      return failed(text, ErrorCodes.TOOL_NOT_FOUND);
    }
    if (call.fault) return failed(call.fault, ErrorCodes.INVALID_ARGUMENT);
    const update = (partial: ToolOutcome) => {
      if (signal.aborted) return;
      shown = partial.details;
      const partialResult = resultRecord(partial);
      events.emit({ type: 'tool_update', toolCallId: call.id, partialResult });
    };
    const asked = { toolCallId: call.id, supportsVision, signal, interrupted, update };
    return await untilAborted(tool.run(args, asked), signal);
  };

  let outcome: ToolOutcome;
  try {
    outcome = await perform();
  } catch (error) {
    const why = events.origin.parentToolCallId ? 'This was stopped.' : 'The user stopped this.';
    outcome = signal.aborted
      ? { ...cutOffResult({ why, shown, isHarmless: leavesNothing(facts) }), isError: true }
      : failed(messageOf(error), stableCode(error) ?? ErrorCodes.TOOL_FAILED);
  }
  events.emit({
    type: 'tool_end',
    toolCallId: call.id,
    result: resultRecord(outcome),
    isError: outcome.isError ?? false,
  });
  mutations.record({ name: call.name, facts }, args, outcome);
  return outcome;
}

const isHarmless = ({ name }: ToolRequest, tools: CallsContext['tools']) =>
  tools.get(name)?.facts.risk === 'low';

/** Neighbours that change nothing go together; every other call waits for the ones before it. */
function* batches(
  calls: readonly ToolRequest[],
  tools: CallsContext['tools'],
): Generator<ToolRequest[]> {
  let batch: ToolRequest[] = [];
  for (const call of calls) {
    if (isHarmless(call, tools)) {
      batch.push(call);
      continue;
    }
    if (batch.length > 0) yield batch;
    batch = [];
    yield [call];
  }
  if (batch.length > 0) yield batch;
}

/**
 * Runs the calls of one reply; `done` hears of each result as soon as it is there. What has not begun
 * when there is news for the model is not run.
 */
export async function runToolCalls(
  calls: readonly ToolRequest[],
  context: CallsContext,
  done: (call: ToolRequest, outcome: ToolOutcome) => void,
): Promise<void> {
  context.mutations.beginReply();
  let skipped: string | undefined;
  for (const batch of batches(calls, context.tools)) {
    if (batch.some((call) => !isHarmless(call, context.tools))) await context.untilFree();
    skipped ??= context.news();
    if (skipped) {
      for (const call of batch) done(call, skipCall(call, context, skipped));
      continue;
    }
    const outcomes = await Promise.all(
      batch.map(async (call) => {
        const outcome = await runCall(call, context);
        done(call, outcome);
        return outcome;
      }),
    );
    const path = context.mutations.exhausted;
    if (path !== undefined) {
      const text = `The same change of ${path} failed three times`;
      throw new CodedError(ErrorCodes.MUTATION_RETRY_BUDGET_EXHAUSTED, text);
    }
    if (outcomes.some(({ endsTurn }) => endsTurn)) skipped = OVER;
  }
  context.signal.throwIfAborted();
}
