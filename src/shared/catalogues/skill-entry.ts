/** A skill that can be installed. */
export interface SkillCatalogEntry {
  id: string;
  /** Of its document. */
  url: string;
  name: string;
  description?: string;
  author?: string;
  homepage?: string;
  categories?: string[];
  verified?: boolean;
  /** What is to know before it is installed. */
  notes?: string;
  /** The market source that has it. Built-in entries have none. */
  sourceId?: string;
}

/** A document that lists skills, as far as it can be used. */
export interface SkillCatalogFile {
  schemaVersion: 1;
  updatedAt: string;
  source: 'builtin';
  skills: SkillCatalogEntry[];
}

/** A skill as its document describes it. */
export interface SkillDocument {
  name?: string;
  description?: string;
  /** The text without its head. */
  body: string;
  /** Other documents that belong to it, by their path beside it. */
  resources?: { path: string; body: string }[];
  /** There may be others, which could not be read. */
  isPartial?: boolean;
}

/** A place where skills are looked for: a document that lists them, or a repository that has them. */
export interface SkillMarketSource {
  id: string;
  name: string;
  url: string;
}
