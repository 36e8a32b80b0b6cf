import { once } from 'node:events';
import type { Exchange } from '../http.ts';

/** Opens an answer of server-sent events. The function sends one, with its name where it has one. */
export function sendEvents({ response, signal }: Exchange) {
  response.writeHead(200, {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-cache',
  });
  return async (data: unknown, name?: string): Promise<void> => {
    const line = typeof data === 'string' ? data : JSON.stringify(data);
    const event = name ? `event: ${name}\n` : '';
    if (!response.write(`${event}data: ${line}\n\n`)) await once(response, 'drain', { signal });
  };
}

/** Arguments come in pieces, as a model writes them. */
export const piecesOf = (text: string): string[] => text.match(/.{1,24}/gs) ?? [];
