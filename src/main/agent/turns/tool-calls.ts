import type { AgentEventEnvelope, ToolStart } from '#shared/chat';

/** A tool call of the agent that has not ended yet. */
export interface RunningToolCall extends ToolStart {
  sessionId: string;
  toolCallId: string;
  turnId?: string;
}

/** An aborted turn can leave calls whose end comes late, or never. */
const LATE_END_MS = 300_000;

const activeToolCallKey = (sessionId: string, toolCallId: string) => `${sessionId}:${toolCallId}`;

/** The tool calls that run. Written from the agent's events, in their order. */
export class ToolCalls {
  readonly #calls = new Map<string, RunningToolCall>();
  #begun = 0;

  start(envelope: AgentEventEnvelope, turnId: string | undefined): void {
    const { sessionId, ts, event, parentToolCallId, agentName } = envelope;
    if (event.type !== 'tool_start') return;
    const { toolCallId, toolName, args } = event;
    this.#calls.set(activeToolCallKey(sessionId, toolCallId), {
      sessionId,
      toolCallId,
      toolName,
      args,
      startedAt: ts,
      callPlace: this.#begun++,
      turnId,
      ...(parentToolCallId && { parentToolCallId }),
      ...(agentName && { agentName }),
    });
  }

  find(sessionId: string, toolCallId: string): RunningToolCall | undefined {
    return this.#calls.get(activeToolCallKey(sessionId, toolCallId));
  }

  ofTurn(sessionId: string, turnId: string): RunningToolCall[] {
    return [...this.#calls.values()].filter(
      (call) => call.sessionId === sessionId && call.turnId === turnId,
    );
  }

  end(sessionId: string, toolCallId: string): void {
    this.#calls.delete(activeToolCallKey(sessionId, toolCallId));
  }

  /** Forgets all calls and answers them: the agent that made them is gone. */
  interrupt(): RunningToolCall[] {
    const calls = [...this.#calls.values()];
    this.#calls.clear();
    return calls;
  }

  /** The turn has ended, so its calls will soon have said all that they are going to. */
  forgetLater(sessionId: string, turnId: string): void {
    const left = [...this.#calls].filter(
      ([, call]) => call.sessionId === sessionId && call.turnId === turnId,
    );
    if (left.length === 0) return;
    setTimeout(() => {
      for (const [key, call] of left) if (this.#calls.get(key) === call) this.#calls.delete(key);
    }, LATE_END_MS).unref();
  }
}
