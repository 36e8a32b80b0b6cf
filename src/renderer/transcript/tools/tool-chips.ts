/*
 * Picks out the facts of a result that its row can show unopened. `toolResultChips` treats the
 * result as an untyped record, checks each field before use, and adds chips in a fixed order. For
 * reads it takes the wording of the range from `lineRangeLabel`.
 */
import { formatBytes } from '#renderer/foundation';
import type { TranscriptMessage } from '#shared/chat';
import { record } from '#shared/values';
import { toolKind } from '../projection/tool-names.ts';
import { numberOf, toolResultValue } from './tool-result.ts';

/** A fact of a result that stands in the row itself. */
export type ToolResultChip =
  | { role: 'exit' | 'matches' | 'files' | 'replacements'; count: number }
  | { role: 'lines' | 'size'; text: string }
  | { role: 'truncated' | 'scratch' };

/** "50,L1-L50": how many lines were read, and which. `offset` counts from 0. */
export function lineRangeLabel(result: { offset?: unknown; lineCount?: unknown }) {
  const { offset, lineCount } = result;
  if (!Number.isSafeInteger(offset) || !Number.isSafeInteger(lineCount)) return undefined;
  const [start, count] = [Number(offset), Number(lineCount)];
  // The sum is the number of the last line, so it must be a safe integer too. Offset 10 with 5
  // lines gives "5,L11-L15"; a read of 0 lines gives no label.
  if (start < 0 || count <= 0 || !Number.isSafeInteger(start + count)) return undefined;
  return `${count},L${start + 1}-L${start + count}`;
}

export function toolResultChips(message: TranscriptMessage): ToolResultChip[] {
  const result = record(toolResultValue(message));
  if (!result) return [];
  const kind = toolKind(message.toolName);
  const { exitCode, count, replacements } = result;
  const chips: ToolResultChip[] = [];
  if (typeof exitCode === 'number' && exitCode !== 0) chips.push({ role: 'exit', count: exitCode });
  // A `count` becomes a chip only beside an array in one of these fields.
  const isCounted = [result.matches, result.files, result.counts].some(Array.isArray);
  if (typeof count === 'number' && isCounted) {
    chips.push({ role: kind === 'list' ? 'files' : 'matches', count });
  }
  if (typeof replacements === 'number' && replacements > 0) {
    chips.push({ role: 'replacements', count: replacements });
  }
  if (kind === 'read') {
    const text = lineRangeLabel(result);
    if (text) chips.push({ role: 'lines', text });
  } else {
    // `??` lets a `bytes` of 0 stand; `fileBytes` steps in only when `bytes` is no finite number.
    const bytes = numberOf(result.bytes) ?? numberOf(result.fileBytes);
    if (bytes !== undefined) chips.push({ role: 'size', text: formatBytes(bytes) });
  }
  if (result.truncated === true) chips.push({ role: 'truncated' });
  if (result.root === 'scratch') chips.push({ role: 'scratch' });
  return chips;
}
