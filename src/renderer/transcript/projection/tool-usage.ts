import type { ToolTokenUsage, TranscriptMessage } from '#shared/chat';

const CHARACTERS_PER_TOKEN = 4;

function writtenLength(value: unknown): number {
  if (typeof value === 'string') return value.length;
  try {
    return JSON.stringify(value)?.length ?? 0;
  } catch {
    return String(value).length;
  }
}

const tokensOf = (value: unknown) => Math.ceil(writtenLength(value) / CHARACTERS_PER_TOKEN);

function estimateToolUsage(message: TranscriptMessage): ToolTokenUsage {
  const { toolName = '', toolArgs = null, toolResult, content } = message;
  const argumentTokens = tokensOf({ tool: toolName, arguments: toolArgs });
  const resultTokens = tokensOf(toolResult ?? content);
  return {
    argumentTokens,
    resultTokens,
    totalTokens: argumentTokens + resultTokens,
    estimated: true,
  };
}

/** The part of the model's context that a call takes, as far as it can be told. */
export function toolUsageOf(message: TranscriptMessage): ToolTokenUsage {
  return message.toolUsage ?? estimateToolUsage(message);
}

/** The usage of all calls of one tool together. */
export interface ToolUsageRow extends ToolTokenUsage {
  /** Absent for calls that name no tool. */
  toolName?: string;
  callCount: number;
  durationMs?: number;
  estimated: true;
}

/** One row for each tool, in the order of their first calls. */
export function toolUsageByName(toolMessages: readonly TranscriptMessage[]): ToolUsageRow[] {
  const rows = new Map<string, ToolUsageRow>();
  for (const message of toolMessages) {
    const toolName = message.toolName?.trim() ?? '';
    const usage = toolUsageOf(message);
    const row: ToolUsageRow = rows.get(toolName) ?? {
      ...(toolName && { toolName }),
      callCount: 0,
      argumentTokens: 0,
      resultTokens: 0,
      totalTokens: 0,
      estimated: true,
    };
    row.callCount += 1;
    row.argumentTokens += usage.argumentTokens;
    row.resultTokens += usage.resultTokens;
    row.totalTokens += usage.totalTokens;
    const duration = message.toolDurationMs;
    if (duration !== undefined && Number.isFinite(duration) && duration >= 0) {
      row.durationMs = (row.durationMs ?? 0) + duration;
    }
    rows.set(toolName, row);
  }
  return [...rows.values()];
}
