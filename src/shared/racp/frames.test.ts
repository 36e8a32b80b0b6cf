/*
 * Covers which texts count as protocol messages, and what survives when a failure is encoded and
 * read back.
 */
import { expect, it } from 'vitest';
import { errorFrame, errorFromObject, isRequest, parseFrame, RacpError } from './index.ts';

// The third value is `undefined` where the text is refused altogether. A `null` result is still an
// answer; an id with neither method nor result is nothing.
it.each([
  ['{"jsonrpc":"2.0","id":"c1","method":"session/list"}', true],
  ['{"jsonrpc":"2.0","id":null,"method":"session/event"}', false],
  ['{"jsonrpc":"2.0","id":"c1","result":null}', false],
  ['{"jsonrpc":"2.0","id":"c1"}', undefined],
  ['{"jsonrpc":"1.0","id":"c1","method":"session/list"}', undefined],
  ['[{"jsonrpc":"2.0","id":"c1","method":"session/list"}]', undefined],
  ['{"jsonrpc":', undefined],
])('reads %s: a request is %s', (text, expected) => {
  const frame = parseFrame(text);
  expect(frame && isRequest(frame)).toBe(expected);
});

it('tells the other side all of a failure', () => {
  const error = new RacpError('AGENT_BUSY', 'the session is busy', {
    details: { queueFull: true },
  });
  // Passing through JSON drops undefined fields, as sending does.
  const frame = JSON.parse(JSON.stringify(errorFrame('c1', error, 'trace')));
  // The trace id arrives in `details`, with the original details one level deeper.
  expect(errorFromObject(frame.error)).toMatchObject({
    code: 'AGENT_BUSY',
    message: 'the session is busy',
    retriable: false,
    details: { traceId: 'trace', details: { queueFull: true } },
  });
  expect(errorFromObject({ code: -32601, message: 'no' }).code).toBe('METHOD_NOT_FOUND');
});
