/*
 * Checks the validation of a subagent draft and the way from a built-in definition to a draft, to
 * the input that is saved, and back.
 */
import { expect, it } from 'vitest';
import { builtinPresetDefinitions } from '#shared/subagents';
import {
  emptySubagentDraft,
  subagentDraftFromDefinition,
  subagentDraftFromRecord,
  subagentInputOf,
  validateSubagentDraft,
} from './subagent-draft.ts';

const VALID = { ...emptySubagentDraft, name: 'Scribe', description: 'For notes', body: 'Write.' };

// Each row spoils a valid draft in one respect, so the expected problem is also the first. The
// rows at the limits sit just past them: 'a' is one byte, so 32,769 of them are too many bytes.
it.each([
  [{ name: '!' }, 'errorSlug'],
  [{ tools: [] }, 'errorTools'],
  [{ tools: [], inheritTools: true }, undefined],
  [{ fallbackModels: ['sol'] }, 'errorModel'],
  [{ model: 'tessary/sol/large' }, undefined],
  [{ maxTokens: 200_001 }, 'errorMaxTokens'],
  [{ maxTokens: 1.5 }, 'errorMaxTokens'],
  [{ body: '' }, 'errorBody'],
  [{ body: 'a'.repeat(32_769) }, 'errorTooBig'],
] as const)('finds the first problem of %o', (fields, problem) => {
  const draft = { ...VALID, ...fields } as typeof VALID;
  expect(validateSubagentDraft(draft)).toBe(problem && `extensions.subagents.${problem}`);
});

it('copies what a built-in one may do, and keeps all settings of one that is saved again', () => {
  const [explorer] = builtinPresetDefinitions();
  if (!explorer) throw new Error('there are no built-in subagents');
  // The model id has a slash of its own, so the pin becomes 'a/b/c', and only its first slash
  // parts provider from model.
  const draft = {
    ...subagentDraftFromDefinition({
      ...explorer,
      inheritTools: true,
      model: { providerId: 'a', modelId: 'b/c' },
    }),
    thinkingLevel: 'high' as const,
    maxTokens: 4000,
  };
  const input = subagentInputOf(draft);
  expect(input).toMatchObject({
    name: 'Explorer',
    tools: ['inherit', 'Read', 'Glob', 'Grep', 'Bash'],
    model: 'a/b/c',
  });
  // Adds what a stored subagent has beyond the input. Going back through a draft must give the
  // same input, or saving again without changes would lose settings.
  const stored = { ...input, id: 'explorer', enabled: true, path: '', scope: {} as never };
  expect(subagentInputOf(subagentDraftFromRecord(stored, input.body))).toEqual(input);
});
