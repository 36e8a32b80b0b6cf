/** What can be installed from markets: their documents and sources, with the rules for them. */
export {
  CATALOG_CATEGORIES,
  type CatalogCategory,
  type HeaderTokenBinding,
  type McpCatalogEntry,
  type McpCatalogFile,
  type McpMarketSource,
  type RequiredEnvSpec,
} from './server-entry.ts';
export type {
  SkillCatalogEntry,
  SkillCatalogFile,
  SkillDocument,
  SkillMarketSource,
} from './skill-entry.ts';
