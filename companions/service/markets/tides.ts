import { once } from 'node:events';
import type { Exchange, Route } from '../http.ts';
import { type ServedTool, serveTools } from './tool-server.ts';

/** From one high water to the next. */
const TIDE_MINUTES = 745;

const clock = (minutes: number) =>
  [Math.floor(minutes / 60) % 24, minutes % 60]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');

/** High and low water in turn. Every place has its own sea, which keeps to this rule. */
function tidesAt(place: string, date: string): string {
  const days = Math.floor(Date.parse(date) / 86_400_000);
  if (Number.isNaN(days)) return `"${date}" is no date. Write it as 2027-01-31.`;
  const shift = [...place.toLowerCase()].reduce((sum, sign) => sum + sign.charCodeAt(0) * 17, 0);
  const first = (shift + days * 50) % TIDE_MINUTES;
  const times = [0, 0.5, 1, 1.5].map((turn) => Math.round(first + turn * TIDE_MINUTES));
  const lines = times
    .filter((minutes) => minutes < 24 * 60)
    .map((minutes, index) => `${clock(minutes)} ${index % 2 === 0 ? 'high' : 'low'} water`);
  return [`${place}, ${date}`, ...lines].join('\n');
}

const TIDES: ServedTool = {
  name: 'tides',
  description: 'When high and low water is at a place, for one day.',
  takes: { place: 'The name of a harbour or beach', date: 'Such as "2027-01-31"' },
  run: ({ place = '', date = '' }) => tidesAt(place, date),
};

const SESSION_MS = 30_000;

/**
 * Disturbances of an answer, by the "?does=…" in the server's address. True means that there is no
 * answer.
 */
const HABITS: Record<string, (exchange: Exchange) => boolean | Promise<boolean>> = {
  async hang({ response }) {
    await once(response, 'close');
    return true;
  },
  babble({ response }) {
    response.writeHead(200, { 'content-type': 'application/json' }).end('high water, low water …');
    return true;
  },
  async flood({ response, signal }) {
    response.writeHead(200, { 'content-type': 'application/json' });
    const wave = Buffer.alloc(1024 * 1024, ' ');
    while (!signal.aborted) {
      if (!response.write(wave)) await once(response, 'drain', { signal }).catch(() => {});
    }
    return true;
  },
  /** Knows nobody any more after half a minute, like a server that was started anew. */
  forget({ request, response }) {
    const session = request.headers['mcp-session-id'];
    if (session === undefined) response.setHeader('mcp-session-id', String(Date.now()));
    const isForgotten = Number(session) + SESSION_MS < Date.now();
    if (isForgotten) response.writeHead(404).end();
    return isForgotten;
  },
};

/** An MCP server that is open to everybody. */
export const tideRoutes: Route[] = [
  {
    method: 'POST',
    path: /^\/hosts\/tides\.tessary\.example\/mcp$/,
    async handle(exchange) {
      const habit = HABITS[exchange.url.searchParams.get('does') ?? ''];
      if (!(await habit?.(exchange))) await serveTools(exchange, [TIDES]);
    },
  },
];
