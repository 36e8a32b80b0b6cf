import { isAllowedHttpUrl } from '#shared/network';
import { record, trimmed } from '#shared/values';
import type { SkillCatalogEntry } from './skill-entry.ts';

const SKILL_ID = /^[a-z0-9][a-z0-9-]{0,63}$/;

const asId = (text: string) =>
  text
    .toLowerCase()
    .replaceAll('_', '-')
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+/, '')
    .slice(0, 64)
    .replace(/-+$/, '');

/** An id for a skill from what somebody else calls it. */
export const sanitizeSkillCatalogId = (raw: string, fallback: string) =>
  asId(raw) || asId(fallback) || 'skill';

/** Why a skill can't be offered; null for one that can. */
export function skillEntryError(value: unknown): string | null {
  const { id, url } = record(value) ?? {};
  if (typeof id !== 'string' || !SKILL_ID.test(id)) return `bad id: ${id}`;
  if (typeof url !== 'string' || !url) return `${id}: url is required`;
  if (!URL.canParse(url)) return `${id}: url does not parse`;
  return new URL(url).protocol === 'https:' ? null : `${id}: catalog documents must be https`;
}

/** Reads a stranger's entry for a skill, without members of unexpected types. */
export function readSkillEntry(fields: SkillCatalogEntry): SkillCatalogEntry {
  const { id, url, homepage, categories, verified } = fields;
  const description = trimmed(fields.description);
  const author = trimmed(fields.author);
  const notes = trimmed(fields.notes);
  return {
    id,
    url,
    name: trimmed(fields.name) ?? id,
    ...(description && { description }),
    ...(author && { author }),
    ...(isAllowedHttpUrl(homepage) && { homepage }),
    ...(Array.isArray(categories) && {
      categories: categories.filter((category) => typeof category === 'string'),
    }),
    ...(verified === true && { verified }),
    ...(notes && { notes }),
  };
}
