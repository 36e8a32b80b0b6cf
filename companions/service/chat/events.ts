import { once } from 'node:events';
import type { JsonRecord } from '#shared/values';
import type { Exchange } from '../http.ts';

export type SendEvent = (event: JsonRecord | string) => Promise<void>;

/** Opens an answer of server-sent events. Those that have a type are named after it. */
export function sendEvents({ response, signal }: Exchange): SendEvent {
  response.writeHead(200, {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-cache',
  });
  return async (event) => {
    const isText = typeof event === 'string';
    const name = !isText && event.type ? `event: ${event.type}\n` : '';
    const data = isText ? event : JSON.stringify(event);
    if (!response.write(`${name}data: ${data}\n\n`)) await once(response, 'drain', { signal });
  };
}

/** Arguments come in pieces, as a model writes them. */
export const piecesOf = (text: string): string[] => text.match(/.{1,24}/gs) ?? [];
