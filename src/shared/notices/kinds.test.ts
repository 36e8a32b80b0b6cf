import { expect, it } from 'vitest';
import { latestSessionOutcomes } from './index.ts';

it('tells the outcome of the newest task that the user has not seen', () => {
  const note = (sessionId: string, kind: string, readAt?: string) =>
    ({ sessionId, kind, readAt }) as Parameters<typeof latestSessionOutcomes>[0][number];
  expect(
    latestSessionOutcomes([
      note('a', 'task.failed'),
      note('a', 'task.completed'),
      note('b', 'task.completed', 'then'),
      note('b', 'task.failed'),
      note('c', 'task.new'),
    ]),
  ).toEqual({ a: 'failed', c: 'completed' });
});
