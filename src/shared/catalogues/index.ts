/** The documents and sources of the markets, with the rules for them. */
export { validateMcpCatalogFile, validateSkillCatalogFile } from './documents.ts';
export { entryText, instantiateCatalogEntry, missingInputs, targetLine } from './installing.ts';
export { parsePastedServers, tidyPastedServers } from './pasted.ts';
export { BUILTIN_SKILL_MARKET_SOURCES, builtinMcpServers, builtinSkills } from './picks.ts';
export {
  CATALOG_CATEGORIES,
  type CatalogCategory,
  type HeaderTokenBinding,
  type McpCatalogEntry,
  type McpMarketSource,
  type RequiredEnvSpec,
} from './server-entry.ts';
export { catalogEntryError } from './server-rules.ts';
export type { SkillCatalogEntry, SkillDocument, SkillMarketSource } from './skill-entry.ts';
export { buildSkillPreview, MAX_SKILL_DOCUMENT_BYTES } from './skill-preview.ts';
export { sanitizeSkillCatalogId } from './skill-rules.ts';
export {
  DEFAULT_MARKET_SOURCE,
  isSafeMarketSourceUrl,
  type SourceRules,
  sanitizeMarketSources,
  sanitizeSkillMarketSources,
} from './sources.ts';
