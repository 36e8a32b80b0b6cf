/*
 * Holds a time limit against garbage collection, which runs about ten times before its 200 ms are
 * over.
 */
import { once } from 'node:events';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import { withTimeLimit } from './time-limit.ts';

it('ends in time also when memory is cleaned up meanwhile', async () => {
  // Only a context made after this flag is set has `gc` as a global.
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const over = once(withTimeLimit(new AbortController().signal, 200), 'abort');
  const cleaning = setInterval(collectGarbage, 20);
  await over.finally(() => clearInterval(cleaning));
  expect(withTimeLimit(AbortSignal.abort(), 200).aborted).toBe(true);
});
