import { expect, it } from 'vitest';
import { listMcpTools } from './tool-list.ts';

const LIMITS = { pageMs: 1000, wholeMs: 1000 };

it('lets no server fill each prompt with what it says of its tools', async () => {
  const pages = (count: number) => async () => ({
    tools: Array.from({ length: count }, (_, index) => ({
      name: `tool ${index}`,
      description: 'x'.repeat(100_000),
    })),
  });
  const [tool] = await listMcpTools(pages(1), LIMITS);
  expect(tool?.description?.length).toBeLessThan(5000);
  await expect(listMcpTools(pages(1000), LIMITS)).rejects.toMatchObject({
    errorCode: 'LIMIT_EXCEEDED',
  });
});
