import type { ToolResult } from '#shared/host';
import { factsOf } from '#shared/tools';

export interface LocalToolInput {
  sessionId: string;
  toolCallId: string;
  args: unknown;
  /** Aborted when the call ends in any way. */
  signal: AbortSignal;
}

/** The sidecar's form of a result from a tool of the main process. */
export interface LocalToolResult extends Pick<ToolResult, 'ok' | 'errorCode'> {
  isError?: boolean;
  /** A text, or a record for a tool that has more to show. */
  content: unknown;
}

export type LocalToolHandler = (
  input: LocalToolInput,
) => LocalToolResult | Promise<LocalToolResult>;

/** The answer of a tool that could not do its work, in words for the agent. */
export const toolRefusal = (content: string): LocalToolResult => ({
  ok: false,
  isError: true,
  content,
});

/** For the user's permission, and for the way there and back. */
const USUAL_MARGIN_MS = 130_000;

/** The running calls of tools that the main process runs itself. */
export class LocalToolRuns {
  readonly #running = new Map<string, AbortController>();

  /** Runs `work` under a limit of time; one call can run only once at a time. */
  async run<Result>(
    { toolName, ...call }: { toolName: string; sessionId: string; toolCallId: string },
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const key = keyOf(call.sessionId, call.toolCallId);
    if (this.#running.has(key)) throw new Error('duplicate local tool call');
    const controller = new AbortController();
    this.#running.set(key, controller);
    const { timeoutMs = 0, marginMs = USUAL_MARGIN_MS } = factsOf(toolName);
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      timer = setTimeout(
        () => reject(new Error('host-local tool timeout')),
        timeoutMs + marginMs,
      ).unref();
    });
    try {
      return await Promise.race([work(controller.signal), late]);
    } finally {
      clearTimeout(timer);
      this.#running.delete(key);
      controller.abort();
    }
  }

  /** Aborts one call, or all calls of the session. */
  abort(sessionId: string, toolCallId?: string): void {
    for (const [key, controller] of this.#running) {
      const isMeant = toolCallId
        ? key === keyOf(sessionId, toolCallId)
        : key.startsWith(keyOf(sessionId, ''));
      if (isMeant) controller.abort();
    }
  }

  abortAll(): void {
    for (const controller of this.#running.values()) controller.abort();
  }
}

const keyOf = (sessionId: string, toolCallId: string) => `${sessionId}:${toolCallId}`;
