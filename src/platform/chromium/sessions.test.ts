/*
 * Checks that a session takes the default session's proxy when it is first asked for: 'one' gets
 * the custom rules, 'two', made after the change, goes direct.
 */
import { expect, it } from 'vitest';
import { SessionTable } from './sessions.ts';

it('sends the pages of a new session out by the proxy in force', async () => {
  const sessions = new SessionTable(() => {});
  await sessions.default.setProxy({ mode: 'custom', rules: 'http://proxy.example:3128' });
  expect(await sessions.of('one').resolveProxy('https://pay.example')).toMatch(
    'proxy.example:3128',
  );
  await sessions.default.setProxy({ mode: 'direct' });
  expect(await sessions.of('two').resolveProxy('https://pay.example')).toBe('DIRECT');
});
