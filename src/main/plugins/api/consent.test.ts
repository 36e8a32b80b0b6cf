/*
 * Runs the consent questions against a scripted message box and a clock set by hand, so that a
 * test can count the dialogs and read what they said. Answers are button numbers, taken in order
 * from a queue that all calls of one test share. Once the queue is empty the box answers 0, the
 * button that refuses.
 */
import { expect, it, vi } from 'vitest';
import type { MessageBoxOptions } from '#platform';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { createConsent } from './consent.ts';

const runOf = (id: string) => ({ id, manifest: { name: `The ${id}` } }) as LoadedPlugin;

function consentWith(...answers: number[]) {
  const shown: MessageBoxOptions[] = [];
  // An object, so that a test can move the time after the consent has been created.
  const now = { value: 0 };
  const messageBox = vi.fn(async (options: MessageBoxOptions) => {
    shown.push(options);
    return answers.shift() ?? 0;
  });
  const state = { mainWindow: null, updaterLocale: 'en' };
  const consent = createConsent({
    dialogs: { messageBox, open: vi.fn() },
    state,
    now: () => now.value,
  });
  const asker = { run: runOf('notes'), signal: new AbortController().signal };
  const read = (path: string, who = asker) =>
    consent.confirmFsAccess(who, { mode: 'read', path, reason: 'scope' });
  return { consent, shown, asker, now, read };
}

it('remembers a folder until the end, for who asks meanwhile as well', async () => {
  const { shown, read, asker } = consentWith(2, 1);
  // All three wait in one queue. The first takes button 2 and stores the key for /p/docs, the
  // second finds that key when its turn comes and uses up no answer, and the third lies in
  // /p/docs/img, has another key and takes button 1.
  const answers = await Promise.all([read('/p/docs/a'), read('/p/docs/b'), read('/p/docs/img/c')]);
  expect(answers).toEqual(['session', 'remembered', 'once']);
  expect(await read('/p/docs/a', { ...asker, run: runOf('other') })).toBe('deny');
  expect(shown.map(({ message }) => message)).toEqual([
    ...Array(2).fill('The notes wants to read a file outside what it declared'),
    'The other wants to read a file outside what it declared',
  ]);
  expect(shown[0]).toMatchObject({
    defaultId: 0,
    cancelId: 0,
    buttons: ['Deny', 'Allow once', 'Allow until quit'],
  });
});

it('never lets a plugin that deletes too much do so until the end', async () => {
  const { consent, shown, asker } = consentWith(1, 1);
  const question = { mode: 'delete', path: '/p/a', reason: 'rate' } as const;
  expect(await consent.confirmFsAccess(asker, question)).toBe('once');
  expect(await consent.confirmFsAccess(asker, question)).toBe('once');
  expect(shown[0]?.buttons).toEqual(['Deny', 'Allow once']);
  expect(shown[0]?.detail).toContain('50 deletions in a minute');
});

it('stops asking for a plugin that does not take no for an answer', async () => {
  const { shown, read, now } = consentWith();
  // The clock stands still, so after three refusals the other 97 calls fall within the silence and
  // open no dialog.
  const refusals = Array.from({ length: 100 }, (_, at) => read(`/p/${at}/a`));
  expect(new Set(await Promise.all(refusals))).toEqual(new Set(['deny']));
  expect(shown).toHaveLength(3);
  // Eleven minutes are past the silence of ten, so the next call is asked again.
  now.value = 11 * 60_000;
  await read('/p/a');
  expect(shown).toHaveLength(4);
});

it('shows all that an operation is called with, or refuses it', async () => {
  const { consent, shown, asker } = consentWith(1, 1);
  const call = (...args: unknown[]) =>
    consent.confirmDesktopControl(asker, { operation: 'app/run', description: 'Runs.', args });
  const end = 'rm -rf \u202eslaeh';
  expect(await call(`${'x'.repeat(5000)}${end}`)).toBe(true);
  expect(shown[0]?.detail).toContain('xrm -rf \\u202eslaeh"]');
  // Over the limit of 20,000 characters, so it is refused before any dialog, and the second
  // scripted answer stays unused.
  expect(await call('x'.repeat(50_000))).toBe(false);
  expect(shown).toHaveLength(1);
});
