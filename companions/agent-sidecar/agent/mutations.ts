import { ErrorCodes } from '#shared/errors';
import { type JsonRecord, trimmed } from '#shared/values';
import type { ToolOutcome } from '../tools/tool.ts';

const MAX_FAILURES = 3;

/** Tools that change the file named by their arguments. */
const FILE_TOOLS = new Set(['Edit', 'Write']);

/** The user's word, and no fault of the change itself. */
const REFUSALS = new Set<string | undefined>([
  ErrorCodes.TOOL_DENIED,
  ErrorCodes.PERMISSION_TIMEOUT,
  ErrorCodes.TOOL_ABORTED,
]);

/** Counts how often changes of the same file failed in a row, so that a turn does not go round in circles. */
export class MutationBudget {
  private readonly failures = new Map<string, number>();
  /** The path whose changes failed too often. */
  exhausted: string | undefined;

  record(toolName: string, args: JsonRecord, { isError, errorCode }: ToolOutcome): void {
    const path = trimmed(args.path) ?? trimmed(args.file_path);
    if (!path || !FILE_TOOLS.has(toolName) || REFUSALS.has(errorCode)) return;
    const count = isError ? (this.failures.get(path) ?? 0) + 1 : 0;
    this.failures.set(path, count);
    if (count >= MAX_FAILURES) this.exhausted = path;
  }
}
