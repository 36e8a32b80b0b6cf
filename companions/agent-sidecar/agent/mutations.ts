import { ErrorCodes } from '#shared/errors';
import type { ToolFacts } from '#shared/tools';
import { type JsonRecord, trimmed } from '#shared/values';
import type { ToolOutcome } from '../tools/tool.ts';

const MAX_FAILURES = 3;

/** The user's word, and no fault of the change itself. */
const REFUSALS = new Set<string | undefined>([
  ErrorCodes.TOOL_DENIED,
  ErrorCodes.PERMISSION_TIMEOUT,
  ErrorCodes.TOOL_ABORTED,
]);

/**
 * Counts the replies in which the same change of a file has failed, so that a turn does not go
 * round in circles. Whoever reads the file in between may try again.
 */
export class MutationBudget {
  /** By path: in how many replies each change has failed. */
  private readonly failures = new Map<string, Map<string, number>>();
  private readonly failedInReply = new Set<string>();
  /** The path of a change that failed too often. */
  exhausted: string | undefined;

  beginReply(): void {
    this.failedInReply.clear();
  }

  record(
    { name, facts }: { name: string; facts: ToolFacts },
    args: JsonRecord,
    { isError, errorCode }: ToolOutcome,
  ): void {
    const path = trimmed(args.path) ?? trimmed(args.file_path);
    if (!path) return;
    if (!isError) {
      if (facts.opensFile) this.failures.delete(path);
      return;
    }
    const change = JSON.stringify([name, args]);
    const isKnown = this.failedInReply.has(change);
    if (facts.does !== 'changes files' || REFUSALS.has(errorCode) || isKnown) return;
    this.failedInReply.add(change);
    const counts = this.failures.get(path) ?? new Map<string, number>();
    const count = (counts.get(change) ?? 0) + 1;
    this.failures.set(path, counts.set(change, count));
    if (count >= MAX_FAILURES) this.exhausted = path;
  }
}
