/** The user's own instructions for every project, below the home folder. */
export const GLOBAL_INSTRUCTIONS = '.wexa/agent/AGENTS.md';

/** The longest instructions of a subagent, in bytes. */
export const MAX_SUBAGENT_DOCUMENT_BYTES = 32 * 1024;

/** Letters and digits, with single hyphens between them. Empty for a name without any. */
function idOf(name: string, maxLength: number): string {
  const plain = name.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  return plain.replace(/^-/, '').slice(0, maxLength).replace(/-$/, '');
}

/** The id of a new skill, made from its name. */
export const skillSlug = (name: string): string => idOf(name, 64);
/** The id of a new subagent, made from its name. */
export const subagentSlug = (name: string): string => idOf(name, 40);

/** The instructions that a folder of a project may have. The first file that says something counts. */
export const FOLDER_INSTRUCTIONS = [
  'AGENTS.override.md',
  'AGENTS.md',
  'CLAUDE.md',
  '.claude/CLAUDE.md',
] as const;
