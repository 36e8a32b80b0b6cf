/*
 * Checks the text of the diagnostics, with facts missing and with a part reported down.
 */
import { expect, it } from 'vitest';
import { formatStartupDiagnostics } from './diagnostics.ts';

it('tells what is known of a start, and what is not', () => {
  // 30,500 ms are 30.5 s, which Math.round takes up to the 31 expected below.
  const start = { phase: 'slow', elapsedMs: 30_500, platform: 'linux' };
  expect(formatStartupDiagnostics(start).split('\n')).toEqual([
    'Wexa-Desktop startup diagnostics',
    'phase: slow',
    'waited: 31s',
    'platform: linux',
    'locale: unknown',
    'app version: unknown',
    'last startup error: none',
    'reported down: none',
  ]);
  const down = { ok: false, component: 'host', message: 'GLIBC_UNSUPPORTED' } as const;
  // The $ also checks that this line ends the text.
  expect(formatStartupDiagnostics({ ...start, down })).toMatch(
    /reported down: host \(GLIBC_UNSUPPORTED\)$/,
  );
});
