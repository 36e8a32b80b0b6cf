/*
 * Feeds listTools single pages of huge tools: two descriptions of 100,000 characters stay under
 * the 512 * 1024 limit and come back unchanged, ten exceed it.
 */
import { expect, it } from 'vitest';
import { listTools } from './tool-list.ts';

const LIMITS = { connectTimeoutMs: 1000, discoveryTimeoutMs: 1000 };

it('takes no more of a server than a prompt can carry, and changes nothing of it', async () => {
  const tool = { name: 'search', description: 'x'.repeat(100_000) };
  const page = (count: number) => async () => ({ tools: Array(count).fill(tool) });
  expect(await listTools(page(2), LIMITS)).toEqual([tool, tool]);
  await expect(listTools(page(10), LIMITS)).rejects.toMatchObject({
    errorCode: 'LIMIT_EXCEEDED',
  });
});
