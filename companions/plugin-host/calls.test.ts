/*
 * Tests the limits on unanswered calls with a port that records messages and gives each the same
 * weight. Answers are settled by hand, oldest first.
 */
import { expect, it } from 'vitest';
import type { MessageFromPlugin } from '#shared/plugins';
import { createCalls } from './calls.ts';

function setUp(weight: number) {
  const sent: MessageFromPlugin[] = [];
  const calls = createCalls({
    // `push` answers the new length, which is never 0 here, so the result is `weight`.
    send: (message) => sent.push(message) && weight,
    listen() {},
    log() {},
  });
  const answerFirst = () => {
    const message = sent.shift();
    if (message?.t === 'call') calls.settle({ t: 'res', id: message.id, ok: true, value: null });
  };
  return { calls, sent, answerFirst };
}

it('holds back calls while too many, or too heavy ones, have no answer', () => {
  // Light calls stop at the limit of 1000, while at 5e7 each the third one reaches the limit of
  // weight.
  for (const [weight, most] of [
    [100, 1000],
    [5e7, 3],
  ] as const) {
    const { calls, sent, answerFirst } = setUp(weight);
    for (let n = 0; n < 2000; n++) void calls.call('fs.writeText', n);
    expect(sent).toHaveLength(most);
    for (let n = 0; n < 1999; n++) answerFirst();
    expect(sent).toMatchObject([{ args: [1999] }]);
  }
});

it('goes on with the calls of others once a tool has ended that had many waiting', async () => {
  const { calls, sent } = setUp(100);
  // 1000 of these are sent and 49,000 wait ahead of `app.getVersion`; they have to be rejected,
  // not sent, when the tool ends.
  const own = calls.within('a', () => {
    for (let n = 0; n < 50_000; n++) calls.call('app.getLocale').catch(() => {});
  });
  void calls.call('app.getVersion');
  await own;
  expect(sent.at(-1)).toMatchObject({ api: 'app.getVersion' });
});
