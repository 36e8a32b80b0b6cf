/*
 * Lays small changes over one complete row and checks that it reads the same bare, wrapped or in a
 * list, whether the outcome is an execution or null.
 */
import { expect, it } from 'vitest';
import { executionFromResponse, executionListFromResponse } from './plan-executions.ts';

const ROW = {
  id: 'e',
  proposalId: 'p',
  sessionId: 's',
  kind: 'goal',
  plan: '# Plan',
  title: 'Title',
  question: '',
  artifact: { relativePath: 'plan.md', sha256: 'f00', sizeBytes: 6 },
  targetPermissionMode: 'auto',
  state: 'running',
};

it.each([
  [{}, {}],
  // Older rows know no kind; what cannot be read allows the least.
  [
    { kind: undefined, targetPermissionMode: 'all', state: 'new' },
    { kind: 'plan', targetPermissionMode: 'ask', state: 'queued' },
  ],
  [{ plan: 7 }, null],
  [{ proposalId: ' ' }, null],
  [{ artifact: { relativePath: 'plan.md', sha256: 'f00' } }, null],
])('reads an execution with %j', (given, expected) => {
  const row = { ...ROW, ...given };
  const execution = expected && { ...ROW, ...expected };
  expect(executionFromResponse(row)).toEqual(execution);
  expect(executionFromResponse({ execution: row })).toEqual(execution);
  // The null beside the row is dropped on its own: one unreadable entry doesn't cost the valid
  // ones, and a refused row leaves an empty list, not a null in it.
  expect(executionListFromResponse({ executions: [row, null] })).toEqual(
    execution ? [execution] : [],
  );
  expect(executionListFromResponse([row])).toHaveLength(execution ? 1 : 0);
});
