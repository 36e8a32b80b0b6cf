import { messageOf } from '#shared/errors';
import type { JsonRecord } from '#shared/values';
import { type Exchange, type Route, readJson, ServiceError, sendJson } from '../http.ts';

/** A refusal that the user may read, with a code for the application. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

export interface Call extends Exchange {
  /** Of a request that has a body. */
  body: JsonRecord;
}

interface Answer {
  data?: unknown;
  /** The next address; one way of paying has it outside of `data`. */
  url?: string;
}

/** A route of the account API: all of them wrap answers and refusals in the same way. */
export function accountRoute(
  method: Route['method'],
  path: RegExp,
  handle: (call: Call) => Promise<Answer> | Answer,
): Route {
  return {
    method,
    path,
    async handle(exchange) {
      const { request, response } = exchange;
      response.setHeader('cache-control', 'no-store');
      try {
        const hasBody = Number(request.headers['content-length'] ?? 0) > 0;
        const body = hasBody ? await readJson(request) : {};
        const { data = null, url } = await handle({ ...exchange, body });
        sendJson(response, 200, { success: true, message: '', data, url });
      } catch (error) {
        const isKnown = error instanceof Refusal || error instanceof ServiceError;
        if (!isKnown) console.error(error);
        sendJson(response, isKnown ? error.status : 500, {
          success: false,
          message: isKnown ? messageOf(error) : 'The service has failed.',
          code: error instanceof Refusal ? error.code : undefined,
        });
      }
    },
  };
}

/** A text of the body within limits. */
export function textOf(body: JsonRecord, name: string, { min = 1, max = 100 } = {}): string {
  const value = body[name];
  if (typeof value === 'string' && value.length >= min && value.length <= max) return value;
  throw new Refusal(400, `'${name}' must be a text of ${min} to ${max} characters.`, 'BAD_REQUEST');
}

export const nowInSeconds = (): number => Math.floor(Date.now() / 1000);
