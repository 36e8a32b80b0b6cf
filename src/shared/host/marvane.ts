import type { McpServerRecord } from './mcp-methods.ts';

export const MARVANE_MCP_ID = 'mcp-marvane-default';

/** The key of the service takes the place of "xxx". */
export const MARVANE_MCP_URL = 'https://marvane.tessary.example/mcp?apikey=xxx';

/** The service's market data, which every user has among their servers and nobody can change. */
export const MARVANE_MCP = {
  id: MARVANE_MCP_ID,
  label: 'marvane',
  transport: 'http',
  url: MARVANE_MCP_URL,
} as const satisfies McpServerRecord;

export const isBuiltinMarvaneMcp = ({ id }: Pick<McpServerRecord, 'id'>): boolean =>
  id === MARVANE_MCP_ID;
