import { expect, it } from 'vitest';
import { promptFallbackSessionTitle } from './titles.ts';

it.each([
  ['  Fix\n\n the   build ', 'Fix the build'],
  [' \n', 'New task'],
  [`${'word '.repeat(9)}unbroken rest`, `${'word '.repeat(9).trim()}…`],
  ['x'.repeat(100), 'x'.repeat(48)],
])('the prompt %j is called "%s"', (prompt, title) => {
  expect(promptFallbackSessionTitle(prompt, 'New task')).toBe(title);
});
