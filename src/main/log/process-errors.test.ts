/*
 * Checks how stray errors are classified and where their report goes. The sink and the installed
 * flag belong to the module and outlast a test, so the table runs first, while no sink is set and
 * reports go to the console.
 */
import { expect, it, vi } from 'vitest';
import { installMainProcessErrorHandlers, reportMainProcessError } from './process-errors.ts';

const withCode = (code: string) => Object.assign(new Error('write'), { code });

// The last value has no prototype and can't be turned into a string; reporting it must not throw.
it.each([
  ['uncaughtException', withCode('EIO'), 'EPIPE', true],
  ['unhandledRejection', withCode('EPIPE'), 'EPIPE', true],
  [
    'unhandledRejection',
    new TypeError('Cannot convert argument to a ByteString because …'),
    'NON_ASCII_HTTP_HEADER',
    true,
  ],
  ['uncaughtException', withCode('ENOSPC'), 'UNCAUGHT_EXCEPTION', false],
  ['unhandledRejection', Object.create(null), 'UNHANDLED_REJECTION', false],
] as const)('%s of %o is %s', (kind, error, code, recoverable) => {
  const print = vi.spyOn(console, 'error').mockReturnValue();
  expect(reportMainProcessError(kind, error)).toMatchObject({ kind, code, recoverable });
  expect(print).toHaveBeenCalledOnce();
  print.mockRestore();
});

it('falls back to the error stream when the sink fails', () => {
  const print = vi.spyOn(console, 'error').mockReturnValue();
  const on = vi.spyOn(process, 'on').mockReturnThis();
  const emit = vi.fn(() => {
    throw new Error('full');
  });
  installMainProcessErrorHandlers({ emit });
  // A call without a sink keeps the earlier one and adds no handlers, so `process.on` has run
  // twice in all, once for each kind.
  installMainProcessErrorHandlers();
  expect(on).toHaveBeenCalledTimes(2);
  // With an empty stack, the detail is built from name and message.
  reportMainProcessError('uncaughtException', Object.assign(new Error('boom'), { stack: '' }));
  expect(emit).toHaveBeenCalledWith(expect.objectContaining({ detail: 'Error: boom' }));
  expect(print).toHaveBeenCalledOnce();
});
