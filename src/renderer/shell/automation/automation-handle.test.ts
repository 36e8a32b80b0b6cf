/*
 * Drives the installed handle against the real store, first without the capture flag and then with
 * it.
 */
import { expect, test } from 'vitest';
import { useAppStore } from '#renderer/store';
import { installAutomationHandle } from './automation-handle.ts';

const page = globalThis as {
  __WEXA_DESKTOP__?: Record<string, (...args: unknown[]) => unknown>;
  __WEXA_CAPTURE__?: boolean;
};

test('samples cover what the user has only where pictures are taken', async () => {
  const own = useAppStore.getState().sessions;
  installAutomationHandle();
  await page.__WEXA_DESKTOP__?.seedTranscript?.();
  // Compares identity, not content: seeding builds a new array of sessions, so the same one proves
  // that nothing was seeded.
  expect(useAppStore.getState().sessions).toBe(own);

  page.__WEXA_CAPTURE__ = true;
  await page.__WEXA_DESKTOP__?.seedTranscript?.();
  expect(useAppStore.getState().messages.length).toBeGreaterThan(0);

  page.__WEXA_DESKTOP__?.setPage?.('pulls');
  expect(useAppStore.getState().page).toBe('pulls');
});
