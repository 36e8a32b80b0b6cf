import * as z from 'zod';
import { type Route, readJson, sendJson } from '../http.ts';
import type { KeyGate } from '../key.ts';

/** A price that anybody can work out again: no market moves on this machine. */
const priceOf = (symbol: string) =>
  [...symbol.toUpperCase()].reduce((sum, sign) => (sum * 31 + sign.charCodeAt(0)) % 50_000, 7) /
  100;

const TOOLS = [
  {
    name: 'quote',
    description: 'The current price of a security, by its symbol.',
    inputSchema: {
      type: 'object',
      properties: { symbol: { type: 'string' } },
      required: ['symbol'],
    },
  },
];

const message = z.object({
  id: z.number().optional(),
  method: z.string(),
  params: z.object({ arguments: z.object({ symbol: z.string() }).optional() }).optional(),
});

function resultOf({ method, params }: z.output<typeof message>): unknown {
  if (method === 'initialize')
    return { protocolVersion: '2025-06-18', capabilities: { tools: {} } };
  if (method === 'tools/list') return { tools: TOOLS };
  const symbol = params?.arguments?.symbol;
  if (method !== 'tools/call' || !symbol) return {};
  return { content: [{ type: 'text', text: `${symbol}: ${priceOf(symbol).toFixed(2)}` }] };
}

/** The server of market data that every user of the service has, behind their key. */
export const marketDataRoutes = (keys: Pick<KeyGate, 'admits'>): Route[] => [
  {
    method: 'POST',
    path: /^\/hosts\/marvane\.tessary\.example\/mcp$/,
    async handle({ request, response, url }) {
      if (!keys.admits(url.searchParams.get('apikey') ?? '')) {
        response.writeHead(401).end();
        return;
      }
      const asked = message.parse(await readJson(request));
      if (asked.id === undefined) response.writeHead(202).end();
      else sendJson(response, 200, { jsonrpc: '2.0', id: asked.id, result: resultOf(asked) });
    },
  },
];
