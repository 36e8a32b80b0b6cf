/*
 * Runs a LineServer over two in-memory streams and reads its answers as lines of JSON. Each test
 * ends the input, waits for `finished` and only then ends the output, since `text` settles when
 * that stream is over.
 */
import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import type { GroupCommit } from '../database/group-commit.ts';
import { missingMethod } from './missing.ts';
import { LineServer } from './server.ts';

it('refuses an answer that the main process could not read, and goes on', async () => {
  const input = new PassThrough();
  const output = new PassThrough();
  // As JSON with its quotes, `long` takes 50 × 2 + 2 = 102 bytes and is refused, while `short`
  // takes 98 + 2 = 100 and just fits. Counted in characters, `long` would pass with 52.
  const server = new LineServer({ input, output, commit: () => [], maxAnswerBytes: 100 });
  server.serve({
    store: {},
    tasks: { long: () => 'ä'.repeat(50), short: () => 'x'.repeat(98) },
    missing: missingMethod,
    stop() {},
  });
  const answers = text(output);
  for (const method of ['long', 'short']) {
    input.write(`${JSON.stringify({ id: method, method })}\n`);
  }
  input.end();
  await server.finished;
  output.end();
  expect(
    (await answers)
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line)),
  ).toMatchObject([
    { id: 'long', error: { data: { errorCode: 'LIMIT_EXCEEDED' } } },
    { id: 'short', result: 'x'.repeat(98) },
  ]);
});

it('answers what is done while others take their time, and all in their order', async () => {
  const input = new PassThrough();
  const output = new PassThrough();
  const groups: number[] = [];
  const commit: GroupCommit = (pieces) => {
    const outcomes = pieces.map((piece) => ({ value: piece() }));
    // A piece that starts too late returns undefined, so this counts those that ran. At 30 ms a
    // call, the third would start at about 60 ms, past the 50 ms of a group.
    groups.push(outcomes.filter(({ value }) => value).length);
    return outcomes;
  };
  const server = new LineServer({ input, output, commit });
  const slow = () => {
    const until = performance.now() + 30;
    while (performance.now() < until);
  };
  server.serve({ store: { slow }, tasks: {}, missing: missingMethod, stop() {} });
  const ids = [1, 2, 3, 4, 5, 6];
  input.end(ids.map((id) => `${JSON.stringify({ id, method: 'slow' })}\n`).join(''));
  const answers = text(output);
  await server.finished;
  output.end();
  const lines = (await answers).trim().split('\n');
  expect(lines.map((line) => JSON.parse(line).id)).toEqual(ids);
  expect(Math.max(...groups)).toBeLessThan(3);
});
