import { messageThinking } from '#renderer/store';
import { hasText, type TranscriptMessage } from '#shared/chat';
import { record, trimmed } from '#shared/values';
import { isSubagentToolName } from './tool-names.ts';

/** The work of a subagent, for the row of the call that runs it. */
export interface DelegateGroup {
  agentName?: string;
  items: DelegateItem[];
}

export interface DelegateItem {
  kind: 'tool' | 'thinking' | 'answer';
  message: TranscriptMessage;
}

export interface DelegationIndex {
  /** Delegation id to the last tool call that started it or went on with it. */
  callByDelegationId: ReadonlyMap<string, string>;
  /** Tool call to the later one that went on with its delegation. */
  childOf: ReadonlyMap<string, string>;
}

export function isSubagentCall({ role, toolName }: TranscriptMessage): boolean {
  return role === 'tool' && isSubagentToolName(toolName);
}

/** The id of the delegation that a call began, as its result tells it. */
function startedDelegation({ toolResult }: TranscriptMessage): string | undefined {
  const result = record(toolResult);
  return trimmed((record(result?.details) ?? result)?.delegationId);
}

export function delegationIndex(messages: readonly TranscriptMessage[]): DelegationIndex {
  const callByDelegationId = new Map<string, string>();
  const childOf = new Map<string, string>();
  for (const message of messages) {
    if (!isSubagentCall(message)) continue;
    const { toolCallId, toolArgs } = message;
    if (!toolCallId) continue;
    const resumedId = trimmed(record(toolArgs)?.resume) ?? '';
    const earlierCall = callByDelegationId.get(resumedId);
    if (earlierCall) {
      childOf.set(earlierCall, toolCallId);
      callByDelegationId.set(resumedId, toolCallId);
    }
    const startedId = startedDelegation(message);
    if (startedId) callByDelegationId.set(startedId, toolCallId);
  }
  return { callByDelegationId, childOf };
}

/** The last call that went on with what a call began; a chain that bites its tail ends there. */
function lastOfChain(call: string, childOf: DelegationIndex['childOf']): string {
  const seen = new Set<string>();
  let last = call;
  for (let next = childOf.get(last); next && !seen.has(next); next = childOf.get(last)) {
    seen.add(next);
    last = next;
  }
  return last;
}

function stepsOf(message: TranscriptMessage): DelegateItem[] {
  if (message.role === 'tool') return [{ kind: 'tool', message }];
  const hasAnswer = hasText(message.content) || message.error;
  return [
    ...(messageThinking(message) ? [{ kind: 'thinking', message } as const] : []),
    ...(hasAnswer ? [{ kind: 'answer', message } as const] : []),
  ];
}

/** The subagents' conversations, each by the newest call that ran it. */
export function delegateGroups(messages: readonly TranscriptMessage[]): Map<string, DelegateGroup> {
  const { childOf } = delegationIndex(messages);
  const groups = new Map<string, DelegateGroup>();
  const groupByCall = new Map<string, DelegateGroup>();

  const groupOf = (call: string): DelegateGroup => {
    const known = groupByCall.get(call);
    if (known) return known;
    const last = lastOfChain(call, childOf);
    const group = groups.get(last) ?? { items: [] };
    groups.set(last, group);
    groupByCall.set(call, group);
    return group;
  };

  for (const message of messages) {
    if (!message.parentToolCallId) continue;
    const group = groupOf(message.parentToolCallId);
    if (!group.agentName && message.agentName) group.agentName = message.agentName;
    group.items.push(...stepsOf(message));
  }
  return groups;
}

/** A task that the agent has given to a subagent, and its outcome. */
export interface SubagentTask {
  callId: string;
  task: string;
  steps: DelegateItem[];
}

/** The tasks of one subagent, which may have been asked again. It is known by any of its ids. */
export function buildSubagentView(
  messages: readonly TranscriptMessage[],
  delegationId: string,
): SubagentTask[] {
  const subagents = new Map<string, SubagentTask[]>();
  const tasks = new Map<string, SubagentTask>();
  for (const message of messages) {
    tasks.get(message.parentToolCallId ?? '')?.steps.push(...stepsOf(message));
    const { toolCallId: callId, toolArgs } = message;
    if (!isSubagentCall(message) || !callId) continue;
    const args = record(toolArgs);
    const ids = [trimmed(args?.resume), startedDelegation(message), callId].filter(
      (id) => id !== undefined,
    );
    const own = ids.map((id) => subagents.get(id)).find(Boolean) ?? [];
    for (const id of ids) subagents.set(id, own);
    const task = { callId, task: trimmed(args?.task) ?? '', steps: [] };
    tasks.set(callId, task);
    own.push(task);
  }
  return subagents.get(delegationId.trim()) ?? [];
}
