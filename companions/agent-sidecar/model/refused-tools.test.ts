import { expect, it, vi } from 'vitest';
import { RefusedTools } from './refused-tools.ts';

it('gives tools back after a while that a service has not named', () => {
  vi.useFakeTimers();
  const refused = new RefusedTools();
  const provider = { baseUrl: '', modelId: 'm', apiStyle: 'responses' } as const;
  const tools = [{ name: 'mcp_notes_add', description: '', parameters: {} }];
  refused.suspect(tools, provider, 'Something is wrong');
  expect(refused.among(tools, provider)).toEqual([]);
  expect(refused.convict(tools, provider)).toBe(true);
  expect(refused.among(tools, provider)).toHaveLength(1);
  vi.advanceTimersByTime(600_000);
  expect(refused.among(tools, provider)).toEqual([]);
  expect(refused.acquit(tools, provider)).toEqual([
    { name: 'mcp_notes_add', modelId: 'm', reason: '' },
  ]);
  expect(refused.convict(tools, provider)).toBe(false);
  vi.useRealTimers();
});
