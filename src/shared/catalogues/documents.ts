import { isAllowedHttpUrl } from '#shared/network';
import { record } from '#shared/values';
import type { McpCatalogEntry, McpCatalogFile } from './server-entry.ts';
import { catalogEntryError } from './server-rules.ts';
import type { SkillCatalogEntry, SkillCatalogFile } from './skill-entry.ts';
import { readSkillEntry, sanitizeSkillCatalogId, skillEntryError } from './skill-rules.ts';

interface Kind {
  member: 'servers' | 'skills';
  /** Why an entry can't be offered. */
  errorOf(entry: unknown): string | null;
  idOf(id: unknown, position: number): unknown;
}

/** Keeps the entries that can be offered, each id once; a bad one costs the others nothing. */
function readDocument(value: unknown, { member, errorOf, idOf }: Kind) {
  const { [member]: list, updatedAt } = record(value) ?? {};
  const warnings = Array.isArray(list) ? [] : [`catalog has no ${member} array`];
  const accepted = new Map<unknown, unknown>();
  for (const [position, item] of (Array.isArray(list) ? list : []).entries()) {
    const fields = record(item);
    const entry = fields && { ...fields, id: idOf(fields.id, position) };
    const problem = !entry
      ? `entry ${position} is not an object`
      : accepted.has(entry.id)
        ? `duplicate id: ${entry.id}`
        : errorOf(entry);
    if (problem) warnings.push(problem);
    else accepted.set(entry?.id, entry);
  }
  const facts = {
    schemaVersion: 1,
    updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
    source: 'builtin',
  } as const;
  return { facts, entries: [...accepted.values()], warnings };
}

/** Reads a document that lists servers. Never fails: what is wrong stands in the warnings. */
export function validateMcpCatalogFile(value: unknown): {
  catalog: McpCatalogFile;
  warnings: string[];
} {
  const { facts, entries, warnings } = readDocument(value, {
    member: 'servers',
    errorOf: catalogEntryError,
    idOf: (id) => id,
  });
  const servers = (entries as McpCatalogEntry[]).map(({ homepage, ...entry }) => ({
    ...entry,
    ...(isAllowedHttpUrl(homepage) && { homepage }),
  }));
  return { catalog: { ...facts, servers }, warnings };
}

/** Reads a document that lists skills. Never fails: what is wrong stands in the warnings. */
export function validateSkillCatalogFile(value: unknown): {
  catalog: SkillCatalogFile;
  warnings: string[];
} {
  const { facts, entries, warnings } = readDocument(value, {
    member: 'skills',
    errorOf: skillEntryError,
    idOf: (id, position) =>
      typeof id === 'string' ? sanitizeSkillCatalogId(id, `skill-${position}`) : '',
  });
  const skills = (entries as SkillCatalogEntry[]).map(readSkillEntry);
  return { catalog: { ...facts, skills }, warnings };
}
