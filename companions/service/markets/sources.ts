import { setTimeout as wait } from 'node:timers/promises';
import type { Route } from '../http.ts';

const server = {
  id: 'by-hand',
  name: 'By hand',
  transport: 'stdio',
  command: 'npx',
  args: ['by-hand'],
};
const skill = { id: 'by-hand', name: 'By hand', url: 'https://cdn.jsdelivr.net/gh/none' };

/** A catalogue of servers and skills, with one good entry of each. */
const catalogue = (others: unknown[] = []) =>
  JSON.stringify({ servers: [...others, server], skills: [...others, skill] });

const late = (seconds: number) => async (signal: AbortSignal) => {
  await wait(seconds * 1000, undefined, { signal });
  return catalogue();
};

/** The answers of the sources, by the end of their addresses. */
const SOURCES: Record<string, (signal: AbortSignal) => string | Promise<string>> = {
  good: () => catalogue(),
  slow: late(6),
  late: late(20),
  page: () => '<!doctype html><title>Not a catalogue</title>',
  huge: () => `{"servers":[],"skills":[],"more":"${'x'.repeat(5 * 1024 * 1024)}"}`,
  mixed: () =>
    catalogue([null, 'text', {}, { id: 'UPPER' }, { id: 'bad', name: 'Bad', transport: 'smoke' }]),
};

/** Market sources that somebody adds by hand, at "/markets/<name>.json" on the service's address. */
export const sourceRoutes: Route[] = [
  {
    method: 'GET',
    path: new RegExp(`^/markets/(?<name>${Object.keys(SOURCES).join('|')})\\.json$`),
    async handle({ response, params, signal }) {
      const text = (await SOURCES[params.name ?? '']?.(signal)) ?? '';
      response.writeHead(200, { 'content-type': 'application/json' }).end(text);
    },
  },
  {
    method: 'GET',
    path: /^\/markets\/elsewhere\.json$/,
    handle({ response }) {
      response.writeHead(302, { location: 'https://10.0.0.1/catalogue.json' }).end();
    },
  },
];
