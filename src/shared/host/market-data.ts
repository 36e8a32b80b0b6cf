import type { McpServerRecord } from './mcp-methods.ts';

/**
 * The market data of the service, which every user has among their servers and nobody can change. The
 * key of the service takes the place of "xxx".
 */
export const MARKET_DATA_SERVER = {
  id: 'mcp-marvane-default',
  label: 'marvane',
  transport: 'http',
  url: 'https://marvane.tessary.example/mcp?apikey=xxx',
} as const satisfies McpServerRecord;

export const isMarketDataServer = ({ id }: Pick<McpServerRecord, 'id'>): boolean =>
  id === MARKET_DATA_SERVER.id;
