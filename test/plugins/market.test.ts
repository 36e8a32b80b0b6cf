import { join } from 'node:path';
import process from 'node:process';
import { afterAll, expect, it } from 'vitest';
import { createPluginBench } from '#test/plugin';

const bench = createPluginBench();
afterAll(() => bench.end());

it.each(['notes', 'harbour', 'open-ends'])('has %s, which starts as it comes', async (name) => {
  const path = join(process.cwd(), 'companions/service/markets/plugins', name, 'package');
  await bench.runtime.loadFromPath(path);
  expect(bench.runtime.getLoaded(`tessary.${name}`)?.state).toBe('running');
});
