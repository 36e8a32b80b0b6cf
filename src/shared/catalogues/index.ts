/** The documents and sources of the markets, with the rules for them. */
export { validateMcpCatalogFile, validateSkillCatalogFile } from './documents.ts';
export {
  entryText,
  instantiateCatalogEntry,
  missingInputs,
  targetLine,
} from './installing.ts';
export { BUILTIN_SKILL_MARKET_SOURCES, builtinMcpServers, builtinSkills } from './picks.ts';
export type { ServerTarget } from './placeholders.ts';
export { mentions } from './search.ts';
export {
  CATALOG_CATEGORIES,
  type CatalogCategory,
  type HeaderTokenBinding,
  type McpCatalogEntry,
  type McpCatalogFile,
  type McpMarketSource,
  type RequiredEnvSpec,
} from './server-entry.ts';
export { catalogEntryError } from './server-rules.ts';
export type {
  SkillCatalogEntry,
  SkillCatalogFile,
  SkillDocument,
  SkillMarketSource,
} from './skill-entry.ts';
export {
  buildSkillPreview,
  MAX_SKILL_DOCUMENT_BYTES,
  type SkillPreview,
  skillDocumentBytes,
} from './skill-preview.ts';
export { sanitizeSkillCatalogId } from './skill-rules.ts';
export {
  DEFAULT_MARKET_SOURCE,
  isSafeMarketSourceUrl,
  MAX_MARKET_SOURCES,
  type SourceRules,
  sanitizeMarketSources,
  sanitizeSkillMarketSources,
} from './sources.ts';
