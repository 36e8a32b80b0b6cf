import {
  type AssistantTurn,
  buildTranscriptEntries,
  turnMessages,
  turnOutputTokens,
  turnResponseDuration,
  turnUsage,
} from '#renderer/transcript';
import type { CompactionMark, TokenUsage, TranscriptMessage } from '#shared/chat';
import type { ProviderRow } from '#shared/models';
import { type ProviderModels, resolveContextWindow } from './context-usage.ts';

/** The figures of a conversation's context meter. */
export interface ContextUsageSummary {
  /** The usage of the last reply: all that the model had in view. */
  usage: TokenUsage;
  /** The usage of the whole last turn. */
  turnUsage: TokenUsage;
  contextWindow: number;
  /** The last turn's tool rows. */
  tools: TranscriptMessage[];
  responseDurationMs?: number;
  responseOutputTokens?: number;
  /** Some of the tokens were guessed. */
  responseOutputEstimated: boolean;
}

const isGuessed = ({ usage, responseOutputTokens = 0 }: TranscriptMessage) =>
  !(usage && usage.outputTokens > 0) && responseOutputTokens > 0;

const toolsOf = ({ parts }: AssistantTurn) =>
  parts.flatMap((part) =>
    part.kind === 'activity'
      ? part.items.flatMap(({ kind, message }) => (kind === 'tool' ? [message] : []))
      : [],
  );

type Messages = readonly TranscriptMessage[];

/** The last turn that tells its usage, else the last of all. */
function lastTurn(messages: Messages, marks: readonly CompactionMark[]) {
  const turns = buildTranscriptEntries(messages, marks).entries.filter(
    (entry) => entry.kind === 'assistant-turn',
  );
  return turns.findLast(turnUsage) ?? turns.at(-1);
}

/** The figures for the meter; nothing before the first reply that tells its usage. */
export function contextUsageSummary(
  messages: Messages,
  providerModels: ProviderModels,
  providers: readonly ProviderRow[],
  compactionMarks: readonly CompactionMark[] = [],
): ContextUsageSummary | undefined {
  const isTop = ({ parentToolCallId }: TranscriptMessage) => !parentToolCallId;
  const measuredAt = messages.findLastIndex((message) => isTop(message) && message.usage);
  const measured = messages[measuredAt];
  if (!measured?.usage) return undefined;
  const { usage, providerId, modelId } = measured;

  // Nearly always the turn begins behind the last prompt: the rest need not be looked at.
  const promptAt = messages.findLastIndex(
    (message, index) => index < measuredAt && isTop(message) && message.role === 'user',
  );
  const latest = lastTurn(messages.slice(Math.max(promptAt, 0)), compactionMarks);
  const turn = latest && turnUsage(latest) ? latest : lastTurn(messages, compactionMarks);
  const responseDurationMs = turn && turnResponseDuration(turn);
  const responseOutputTokens = turn && turnOutputTokens(turn);
  return {
    usage,
    turnUsage: (turn && turnUsage(turn)) ?? usage,
    contextWindow: resolveContextWindow(providerId, modelId, providerModels, providers),
    tools: turn ? toolsOf(turn) : [],
    ...(responseDurationMs !== undefined && { responseDurationMs }),
    ...(responseOutputTokens !== undefined && { responseOutputTokens }),
    responseOutputEstimated: turn ? turnMessages(turn).some(isGuessed) : false,
  };
}
