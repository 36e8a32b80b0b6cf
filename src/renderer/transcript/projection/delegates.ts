import { messageThinking } from '#renderer/store';
import { hasText, type TranscriptMessage } from '#shared/chat';
import { record, trimmed } from '#shared/values';
import { isSubagentToolName } from './tool-names.ts';

/** What a subagent said and did, for the row of the call that runs it. */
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

export function delegationIndex(messages: readonly TranscriptMessage[]): DelegationIndex {
  const callByDelegationId = new Map<string, string>();
  const childOf = new Map<string, string>();
  for (const message of messages) {
    if (!isSubagentCall(message)) continue;
    const { toolCallId, toolArgs, toolResult } = message;
    if (!toolCallId) continue;
    const resumedId = trimmed(record(toolArgs)?.resume) ?? '';
    const earlierCall = callByDelegationId.get(resumedId);
    if (earlierCall) {
      childOf.set(earlierCall, toolCallId);
      callByDelegationId.set(resumedId, toolCallId);
    }
    const startedId = record(record(toolResult)?.details)?.delegationId;
    if (typeof startedId === 'string' && startedId) callByDelegationId.set(startedId, toolCallId);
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

/** Each subagent's conversation, by the newest call that ran it. */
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
    if (message.role === 'tool') {
      group.items.push({ kind: 'tool', message });
      continue;
    }
    if (messageThinking(message)) group.items.push({ kind: 'thinking', message });
    if (hasText(message.content) || message.error) group.items.push({ kind: 'answer', message });
  }
  return groups;
}
