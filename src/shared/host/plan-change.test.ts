/*
 * Runs payloads through `normalizePlanChange`, from none at all to an execution with an unlisted
 * state, and compares what comes out.
 */
import { expect, it } from 'vitest';
import { normalizePlanChange, type PlanChange } from './index.ts';

const execution = { id: 'e', proposalId: 'p', state: 'running' };

// In the fourth row the empty `proposalId` gives way to 'p', but 'queued' outranks the nested
// 'running'.
it.each([
  [undefined, {}],
  [{ sessionId: 's' }, { sessionId: 's' }],
  [{ execution }, { execution, proposalId: 'p', executionId: 'e', executionState: 'running' }],
  [
    { execution, proposalId: '', executionState: 'queued' },
    { execution, proposalId: 'p', executionId: 'e', executionState: 'queued' },
  ],
  [{ execution: { state: 'failed' } }, { execution: { state: 'failed' } }],
])('the change %j reads as %j', (payload, change) => {
  expect(normalizePlanChange(payload as unknown as PlanChange)).toEqual(change);
});
