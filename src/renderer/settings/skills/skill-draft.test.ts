/*
 * Checks how the body of a skill draft follows its name, and which problem the validation reports
 * first. The first test plays typing by merging the partial draft of each rename into the one
 * before.
 */
import { expect, it } from 'vitest';
import { emptySkillDraft, renamedSkill, skillTemplate, validateSkillDraft } from './skill-draft.ts';

const type = (draft: typeof emptySkillDraft, name: string) => ({
  ...draft,
  ...renamedSkill(draft, name),
});

it('keeps the title of the template like the name, until somebody writes in it', () => {
  let draft = emptySkillDraft;
  // Each step must find the template of the previous name in the body, or the title would stop at
  // 'R'.
  for (const name of ['R', 'Re', 'Release notes']) draft = type(draft, name);
  expect(draft.body).toBe(skillTemplate('Release notes'));
  const written = { ...draft, body: '# Mine' };
  expect(type(written, 'Notes')).toMatchObject({ name: 'Notes', body: '# Mine' });
  expect(type({ ...draft, body: '' }, 'Notes').body).toBe('');
  expect(type({ ...draft, id: 'release-notes' }, 'Notes').body).toBe(draft.body);
});

// 'é' takes two bytes in UTF-8, so 65,536 of them make 131,072 bytes, which still pass; one full
// stop more does not.
it.each([
  [{ name: ' ' }, 'errorName'],
  [{ name: '潮汐' }, 'errorSlug'],
  [{ name: '潮汐', id: 'tides' }, undefined],
  [{ description: '' }, 'errorDescription'],
  [{ body: ' ' }, 'errorBody'],
  [{ body: 'é'.repeat(65_536) }, undefined],
  [{ body: `${'é'.repeat(65_536)}.` }, 'errorTooBig'],
])('finds the first problem of %o', (fields, problem) => {
  const draft = { ...emptySkillDraft, name: 'Tides', description: 'For tides', body: 'Look.' };
  expect(validateSkillDraft({ ...draft, ...fields })).toBe(
    problem && `extensions.skills.${problem}`,
  );
});
