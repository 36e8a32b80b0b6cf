import type { TokenUsage } from '#shared/chat';
import type { JsonRecord } from '#shared/values';

/** One call of a tool, as the tool sees it. */
export interface ToolContext {
  toolCallId: string;
  signal: AbortSignal;
  /** Shows what there is so far. */
  update(partial: ToolOutcome): void;
}

export interface ToolOutcome {
  /** What the model reads. */
  text: string;
  isError?: boolean;
  errorCode?: string;
  /** What the transcript shows. */
  details?: unknown;
  /** What helpers spent on it. */
  usage?: TokenUsage;
  /** The turn is over with this call: the next word is the user's. */
  endsTurn?: boolean;
}

export interface AgentTool {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters: JsonRecord;
  /** It changes nothing that another call could rely on, and so may run beside others. */
  sideBySide?: boolean;
  run(args: JsonRecord, context: ToolContext): Promise<ToolOutcome>;
}

/** The form in which results reach the transcript. */
export function resultRecord({ text, isError, errorCode, details }: ToolOutcome): JsonRecord {
  const shown = details ?? (isError ? { error: text, code: errorCode } : undefined);
  return {
    content: [{ type: 'text', text }],
    ...(shown === undefined ? {} : { details: shown }),
    ...(errorCode ? { errorCode } : {}),
  };
}
