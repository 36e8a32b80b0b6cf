/*
 * Checks how a prompt becomes a session name, and which text stands for a missing or oddly written
 * one.
 */
import { expect, it } from 'vitest';
import { displayTitle, promptFallbackSessionTitle } from './titles.ts';

// In the third prompt character 48 falls inside "unbroken", so the name ends before the space at
// index 44.
it.each([
  ['  Fix\n\n the   build ', 'Fix the build'],
  [' \n', 'New task'],
  [`${'word '.repeat(9)}unbroken rest`, `${'word '.repeat(9).trim()}…`],
  ['x'.repeat(100), 'x'.repeat(48)],
])('the prompt %j is called "%s"', (prompt, title) => {
  expect(promptFallbackSessionTitle(prompt, 'New task')).toBe(title);
});

it('shows what nobody has named in the language of today, and nothing that hides in a name', () => {
  expect(['', ' 新建任务', undefined].map(displayTitle)).toEqual(Array(3).fill('New task'));
  expect(displayTitle(' \u202egnp.tide ')).toBe('\\u202egnp.tide');
});
