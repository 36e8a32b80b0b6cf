import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { missingMethod } from './missing.ts';
import { LineServer } from './server.ts';

it('refuses an answer that the main process could not read, and goes on', async () => {
  const input = new PassThrough();
  const output = new PassThrough();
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
