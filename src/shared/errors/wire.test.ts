/*
 * Turns each failure into its wire form with `rpcErrorToWire`, then reads that form back with
 * `rpcErrorFromWire`. The cases cover where the stable code travels: inside `data` when that is
 * absent or a record, beside it otherwise.
 */
import { expect, it } from 'vitest';
import { CodedError, rpcErrorFromWire, rpcErrorToWire } from './index.ts';

/**
 * The constructor of `CodedError` takes no number, so it is set afterwards on the same error.
 */
const numbered = (code: number, error: CodedError) => Object.assign(error, { code });

it.each([
  {
    name: 'a code without data',
    error: new CodedError('TOOL_FAILED', 'no'),
    wire: { code: -32000, message: 'no', data: { errorCode: 'TOOL_FAILED' } },
  },
  {
    name: 'a number and details of its own',
    error: numbered(-32601, new CodedError('METHOD_NOT_FOUND', 'no', { x: 1 })),
    wire: { code: -32601, message: 'no', data: { x: 1, errorCode: 'METHOD_NOT_FOUND' } },
  },
  {
    name: 'data that is no record keeps its shape',
    error: new CodedError('TIMEOUT', 'no', 'legacy'),
    wire: { code: -32000, message: 'no', data: 'legacy', errorCode: 'TIMEOUT' },
  },
  {
    name: 'a code that is no text gives way',
    error: new CodedError('TIMEOUT', 'no', { errorCode: 7 }),
    wire: { code: -32000, message: 'no', data: { errorCode: 'TIMEOUT' } },
  },
  { name: 'a thrown text', error: 'no', wire: { code: -32000, message: 'no' } },
  {
    name: 'a system error',
    error: Object.assign(new Error('no'), { code: 'ENOENT' }),
    wire: { code: -32000, message: 'no' },
  },
])('$name goes on the wire and comes back', ({ error, wire }) => {
  expect(rpcErrorToWire(error)).toEqual(wire);
  const back = rpcErrorFromWire(wire);
  expect(back).toMatchObject({ message: 'no', code: wire.code });
  // The system error's `code` is the text "ENOENT", so the number falls back to -32000 and no
  // stable code returns.
  expect(back.errorCode).toBe(error instanceof CodedError ? error.errorCode : undefined);
});
