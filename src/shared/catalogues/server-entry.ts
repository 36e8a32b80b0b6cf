/** For what a server is good, as markets sort them. */
export const CATALOG_CATEGORIES = ['devtools', 'web', 'docs', 'data', 'productivity'] as const;
export type CatalogCategory = (typeof CATALOG_CATEGORIES)[number];

/** A value that the user gives before a server can run. */
export interface RequiredEnvSpec {
  name: string;
  description?: string;
  /** The input may stay empty. */
  optional?: boolean;
  defaultValue?: string;
}

/** The value of a token in a header: that of an input, or a fixed text. */
export type HeaderTokenBinding = { input: string } | { value: string };

/**
 * An MCP server that can be installed. Its texts may hold placeholders such as "${API_KEY}", which
 * are filled with the values that it requires.
 */
export type McpCatalogEntry = {
  /** The server has it, too, once it is installed. */
  id: string;
  name: string;
  description?: string;
  author?: string;
  homepage?: string;
  /** Shown before it is installed, as are the prerequisites. */
  notes?: string;
  prerequisites?: string[];
  categories?: CatalogCategory[];
  verified?: boolean;
  requiredEnv?: RequiredEnvSpec[];
  /** The market source that has it. Built-in entries have none. */
  sourceId?: string;
} & (
  | { transport: 'stdio'; command: string; args?: string[]; env?: Record<string, string> }
  | {
      transport: 'http';
      url: string;
      headers?: Record<string, string>;
      /** By header, then by the token as the header writes it. */
      headerBindings?: Record<string, Record<string, HeaderTokenBinding>>;
    }
);

/** A document that lists servers, as far as it can be used. */
export interface McpCatalogFile {
  schemaVersion: 1;
  updatedAt: string;
  source: 'builtin';
  servers: McpCatalogEntry[];
}

/** A place where servers are looked for: one that answers page by page, or a single document. */
export interface McpMarketSource {
  id: string;
  name: string;
  url: string;
  kind: 'registry' | 'catalog';
  /** The source is always there and stays as it is. */
  builtin?: true;
}
