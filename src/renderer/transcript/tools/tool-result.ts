import type { TranscriptMessage } from '#shared/chat';
import { filledText, type JsonRecord, listOf, record } from '#shared/values';

export const numberOf = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** The texts that a call has told the model; nothing when it told none. */
function toldTexts(result: JsonRecord): string | undefined {
  const texts = listOf(result.content).flatMap((part) => {
    const block = record(part);
    return block?.type === 'text' && typeof block.text === 'string' ? [block.text] : [];
  });
  return texts.length > 0 ? texts.join('\n') : undefined;
}

type Result = Pick<TranscriptMessage, 'toolResult'> & { content?: string };

/** The result of a call: the one meant for people if there is one, else the one for the model. */
export function toolResultValue({ toolResult, content }: Result): unknown {
  if (toolResult === undefined || toolResult === null || toolResult === '') {
    return content || undefined;
  }
  const result = record(toolResult);
  if (!result) return toolResult;
  const details = subjectOf({ toolResult }) ? undefined : result.details;
  return details ?? toldTexts(result) ?? result;
}

/** What a call was about, where only its result tells. */
export const subjectOf = ({ toolResult }: Pick<Result, 'toolResult'>): string | undefined =>
  filledText(record(record(toolResult)?.details)?.subject);

/** The result as a record; an empty one when it is none. */
export const toolResultRecord = (message: Result): JsonRecord =>
  record(toolResultValue(message)) ?? {};

/** The words in a call's result; nothing when they are blank. */
export function textResult({ toolResult }: Pick<TranscriptMessage, 'toolResult'>) {
  const result = record(toolResult);
  const text = result ? toldTexts(result) : filledText(toolResult);
  return text?.trim() ? text : undefined;
}
