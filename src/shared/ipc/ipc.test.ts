/*
 * Holds the channel whitelist against the channel table, and checks the envelope that `wrap` makes
 * of a handler's result or failure.
 */
import { describe, expect, it } from 'vitest';
import { CodedError } from '#shared/errors';
import { IPC, IPC_WHITELIST, wrap } from './index.ts';

it('names every channel once', () => {
  const channels = [...Object.values(IPC.invoke), ...Object.values(IPC.event)];
  // Both sides are sorted, so the order of the lists does not matter; the copy keeps `sort` from
  // reordering the shared whitelist.
  expect([...IPC_WHITELIST].sort()).toEqual(channels.sort());
});

describe('the reply envelope', () => {
  // Throws before there is a promise, and takes `unknown` because a handler can throw a bare text,
  // too.
  const failing = (error: unknown) =>
    wrap(() => {
      throw error;
    });

  it('carries the result, and nothing for no result', async () => {
    expect(await wrap(async () => ({ a: 1 }))).toEqual({ ok: true, data: { a: 1 } });
    expect(await wrap(() => undefined)).toEqual({ ok: true });
  });

  // The code comes from `errorCode` inside the data, then from the error's own `errorCode`, then
  // "INTERNAL". A plain `code` such as "ENOENT" is not read. `details` keeps the data unchanged,
  // even where `retriable` becomes false.
  it.each([
    {
      name: 'the code inside the data wins',
      error: new CodedError('NOT_FOUND', 'gone', { errorCode: 'PLAN_NOT_FOUND', retriable: true }),
      expected: {
        code: 'PLAN_NOT_FOUND',
        message: 'gone',
        retriable: true,
        details: { errorCode: 'PLAN_NOT_FOUND', retriable: true },
      },
    },
    {
      name: 'a system code is no code of ours',
      error: Object.assign(new Error('missing'), { code: 'ENOENT' }),
      expected: { code: 'INTERNAL', message: 'missing', retriable: false },
    },
    {
      name: 'an empty code counts as none, and only true is retriable',
      error: new CodedError('', 'odd', { retriable: 'true' }),
      expected: {
        code: 'INTERNAL',
        message: 'odd',
        retriable: false,
        details: { retriable: 'true' },
      },
    },
    {
      name: 'a thrown text',
      error: 'plain',
      expected: { code: 'INTERNAL', message: 'plain', retriable: false },
    },
  ])('$name', async ({ error, expected }) => {
    expect(await failing(error)).toEqual({ ok: false, error: expected });
  });
});
