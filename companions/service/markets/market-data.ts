import type { Route } from '../http.ts';
import type { KeyGate } from '../key.ts';
import { type ServedTool, serveTools } from './tool-server.ts';

/** A price that anybody can work out again: no market moves on this machine. */
const priceOf = (symbol: string) =>
  [...symbol.toUpperCase()].reduce((sum, sign) => (sum * 31 + sign.charCodeAt(0)) % 50_000, 7) /
  100;

const QUOTE: ServedTool = {
  name: 'quote',
  description: 'The current price of a security, by its symbol.',
  takes: { symbol: 'Such as "TSRY"' },
  run: ({ symbol = '' }) => `${symbol}: ${priceOf(symbol).toFixed(2)}`,
};

/** The server of market data that every user of the service has, behind their key. */
export const marketDataRoutes = (keys: Pick<KeyGate, 'admits'>): Route[] => [
  {
    method: 'POST',
    path: /^\/hosts\/marvane\.tessary\.example\/mcp$/,
    async handle(exchange) {
      if (keys.admits(exchange.url.searchParams.get('apikey') ?? '')) {
        await serveTools(exchange, [QUOTE]);
      } else {
        exchange.response.writeHead(401).end();
      }
    },
  },
];
