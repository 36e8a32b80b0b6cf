import { createHash } from 'node:crypto';
import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { MAX_SKILL_DOCUMENT_BYTES } from '#shared/catalogues';
import { parseFrontMatter, skillSlug } from '#shared/documents';
import type { ImportProblem, SkillImportCandidate } from '#shared/ipc';
import { type Findings, joinFindings, problemOf, readWhole } from '../findings.ts';

/** A skill of another tool. Its id there is the one that it gets here. */
export type SkillDraft = SkillImportCandidate & {
  /** All that belongs to it: the document, or its folder. */
  root: string;
};

/** A folder that was made by a program may hold any number. */
const MAX_CANDIDATES_PER_SOURCE = 128;
const DOCUMENT = 'SKILL.md';

const OTHER_SCRIPT = /(?!\p{Script=Latin})\p{L}/u;

/** Ids leave out letters of other scripts, by which the names of two skills may differ. */
function idFor(name: string, fallback: string): string {
  const plain = [name, fallback].filter((text) => !OTHER_SCRIPT.test(text));
  const sign = createHash('sha256').update(name.normalize()).digest('hex').slice(0, 8);
  return plain.map(skillSlug).find(Boolean) ?? `${skillSlug(name).slice(0, 50) || 'skill'}-${sign}`;
}

async function readSkillFile(
  source: SkillDraft['source'],
  root: string,
): Promise<SkillDraft | undefined> {
  const isFolder = (await stat(root)).isDirectory();
  if (!isFolder && !/\.md$/i.test(root)) return undefined;
  const path = isFolder ? join(root, DOCUMENT) : root;
  const { fields, body } = parseFrontMatter(await readWhole(path, MAX_SKILL_DOCUMENT_BYTES));
  if (!body) return undefined;
  const fallback = isFolder ? basename(root) : basename(root).slice(0, -'.md'.length);
  const name = fields.get('name') ?? fallback;
  return {
    source,
    externalId: idFor(name, fallback),
    name,
    description: fields.get('description') ?? '',
    path,
    shape: isFolder ? 'dir' : 'file',
    root,
  };
}

/** Documents in the folder, and folders in it that hold one. Nothing deeper is looked at. */
async function scanDirectory(
  source: SkillDraft['source'],
  folder: string,
): Promise<Findings<SkillDraft>> {
  const problems: ImportProblem[] = [];
  const items: SkillDraft[] = [];
  try {
    for (const name of (await readdir(folder)).sort()) {
      if (items.length === MAX_CANDIDATES_PER_SOURCE) break;
      const path = join(folder, name);
      const skill = await readSkillFile(source, path).catch((error) => {
        problems.push(...problemOf(path, error));
      });
      if (skill) items.push(skill);
    }
  } catch (error) {
    problems.push(...problemOf(folder, error));
  }
  return { items, problems };
}

/** The skills that other tools keep for the user, and with the project. */
export async function scanExternalSkills(home: string, projectPath?: string) {
  const inFolder = (root: string) => join(root, '.claude', 'skills');
  return joinFindings(
    await Promise.all([
      scanDirectory('claude-user', inFolder(home)),
      ...(projectPath ? [scanDirectory('claude-project', inFolder(projectPath))] : []),
    ]),
  );
}
