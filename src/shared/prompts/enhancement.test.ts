/*
 * Checks when the user's own template replaces the default one, and that rendering leaves the
 * draft unaltered.
 */
import { expect, it } from 'vitest';
import { renderPromptEnhancementUserPrompt, resolvePromptEnhancementTemplates } from './index.ts';

const own = 'Improve {{draft}}, that is: {{draft}}';

it.each([
  [{ customTemplate: true, userTemplate: own }, true],
  [{ customTemplate: 'true', userTemplate: own }, false],
  [{ userTemplate: own }, false],
  [{ customTemplate: true, userTemplate: 'Improve it' }, false],
  [{ customTemplate: true, userTemplate: ' ' }, false],
])('with %j the user has the say: %s', (overrides, custom) => {
  const { userTemplate } = resolvePromptEnhancementTemplates(overrides);
  expect(userTemplate === own).toBe(custom);
});

it('puts the draft in as it was typed', () => {
  // As a plain replacement string, "$&" would insert the matched text. The variable inside the
  // draft is not filled in again either.
  expect(renderPromptEnhancementUserPrompt('$& {{draft}}', own)).toBe(
    'Improve $& {{draft}}, that is: $& {{draft}}',
  );
  // A template without the variable gives way to the default, which holds the draft exactly once.
  const parts = renderPromptEnhancementUserPrompt('MY DRAFT', 'no variable').split('MY DRAFT');
  expect(parts).toHaveLength(2);
  expect(parts[0]).toBe('<draft>\n');
});
