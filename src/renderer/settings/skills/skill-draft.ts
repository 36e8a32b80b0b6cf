import { MAX_SKILL_DOCUMENT_BYTES } from '#shared/catalogues';
import { skillSlug } from '#shared/documents';
import type { UserSkill } from '#shared/host';
import type { TextKey } from '#shared/texts';

export interface SkillDraft {
  /** Empty for a new skill. */
  id: string;
  name: string;
  description: string;
  /** The document without its head. */
  body: string;
  enabled: boolean;
}

export const emptySkillDraft: SkillDraft = {
  id: '',
  name: '',
  description: '',
  body: '',
  enabled: true,
};

export const skillDraftFromRecord = (skill: UserSkill, body: string): SkillDraft => ({
  id: skill.id,
  name: skill.name,
  description: skill.description ?? '',
  body,
  enabled: skill.enabled,
});

/** A beginning for the document, to write over. */
export const skillTemplate = (name: string): string => `\
# ${name.trim() || 'New skill'}

## When to use this
Describe the situation that should make the model reach for this skill.

## Steps
1. ...
2. ...

## Notes
Anything the model would otherwise guess wrong.
`;

/**
 * A new document begins with the template, whose title follows the name until somebody writes in it.
 * One that was emptied stays empty.
 */
export function renamedSkill(draft: SkillDraft, name: string): Partial<SkillDraft> {
  const isFresh = draft.id === '' && draft.name === '' && draft.body === '';
  const isTemplate = draft.id === '' && draft.body === skillTemplate(draft.name);
  return { name, ...((isFresh || isTemplate) && { body: skillTemplate(name) }) };
}

/** What is to be mended before the skill can be saved. */
export function validateSkillDraft({
  id,
  name,
  description,
  body,
}: SkillDraft): TextKey | undefined {
  if (!name.trim()) return 'extensions.skills.errorName';
  if (!id && !skillSlug(name)) return 'extensions.skills.errorSlug';
  if (!description.trim()) return 'extensions.skills.errorDescription';
  if (!body.trim()) return 'extensions.skills.errorBody';
  const bytes = new TextEncoder().encode(body).length;
  return bytes > MAX_SKILL_DOCUMENT_BYTES ? 'extensions.skills.errorTooBig' : undefined;
}
