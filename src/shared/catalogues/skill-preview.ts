import type { SkillCatalogEntry, SkillDocument } from './skill-entry.ts';

/** The longest document that a skill may have, in bytes. */
export const MAX_SKILL_DOCUMENT_BYTES = 128 * 1024;

/** A skill as it would be saved. */
export interface SkillPreview {
  name: string;
  description: string;
  body: string;
  bytes: number;
  tooLarge: boolean;
  /** Documents that belong to it are missing. */
  isPartial: boolean;
}

const onOneLine = (text: string) => text.replace(/\r?\n/g, ' ');

export function skillDocumentBytes(name: string, description: string, body: string): number {
  const head = [
    `name: ${onOneLine(name)}`,
    ...(description.trim() ? [`description: ${onOneLine(description)}`] : []),
  ];
  const document = `---\n${head.join('\n')}\n---\n\n${body.trim()}\n`;
  return new TextEncoder().encode(document).length;
}

/** A fence that nothing in the text ends. */
function fenceFor(text: string): string {
  const runs = text.match(/`{3,}/g) ?? [];
  const longest = runs.reduce((most, run) => Math.max(most, run.length), 2);
  return '`'.repeat(longest + 1);
}

/** A skill has one document, so the others of its folder follow in it. */
export function appendSkillResources({ body, resources = [] }: SkillDocument): string {
  if (resources.length === 0) return body;
  const parts = resources.map(({ path, body: text }) => {
    const fence = fenceFor(text);
    return `---\n\n# Attached resource: ${onOneLine(path)}\n\n${fence}\n${text.trimEnd()}\n${fence}`;
  });
  return `${[body.trimEnd(), ...parts].join('\n\n')}\n`;
}

/**
 * The document that installing a skill would save, to be read before. Fails for one without any
 * name.
 */
export function buildSkillPreview(
  document: SkillDocument,
  entry: Pick<SkillCatalogEntry, 'name' | 'description'>,
): SkillPreview {
  const name = document.name ?? entry.name;
  if (!name) throw new Error('the skill has no name');
  const description = document.description ?? entry.description ?? '';
  const body = appendSkillResources(document);
  const bytes = skillDocumentBytes(name, description, body);
  const tooLarge = bytes > MAX_SKILL_DOCUMENT_BYTES;
  return { name, description, body, bytes, tooLarge, isPartial: document.isPartial === true };
}
