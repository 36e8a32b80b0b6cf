/*
 * Copies the ids and state of a nested `execution` to the top level of a plan change, unless they
 * are set there already.
 */
import { optionalText, record } from '#shared/values';
import type { PlanChange } from './notifications.ts';

const STATES: readonly unknown[] = ['queued', 'running', 'completed', 'interrupted'];

/** The change with the members that an older host-core tells only inside `execution`. */
export function normalizePlanChange(payload: PlanChange | undefined): Partial<PlanChange> {
  const change: Partial<PlanChange> = payload ?? {};
  const execution = record(change.execution);
  if (!execution) return change;
  // `||` rather than `??`, so that an empty string is filled in too.
  const told = {
    proposalId: change.proposalId || optionalText(execution.proposalId),
    executionId: change.executionId || optionalText(execution.id),
    executionState:
      change.executionState || (STATES.includes(execution.state) ? execution.state : undefined),
  };
  // An undefined value would overwrite in the spread below; 'failed', not in `STATES`, thus adds
  // no `executionState`.
  const known = Object.entries(told).filter(([, value]) => value !== undefined);
  return { ...change, ...Object.fromEntries(known) };
}
