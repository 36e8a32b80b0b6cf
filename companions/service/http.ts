import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { messageOf } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';

/** One request on its way through the service. */
export interface Exchange {
  request: IncomingMessage;
  response: ServerResponse;
  url: URL;
  /** The named groups of the route's path. */
  params: Record<string, string>;
  /** Aborted when the caller hangs up before the answer is complete. */
  signal: AbortSignal;
}

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE';
  /** Matched against the whole path; GET routes answer HEAD too. */
  path: RegExp;
  handle(exchange: Exchange): Promise<void> | void;
}

interface FailureDetails {
  code?: string;
  type?: string;
  param?: string;
  retryAfterSeconds?: number;
}

/** A refusal that the caller is told of, in the usual form of OpenAI-compatible services. */
export class ServiceError extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly details: FailureDetails = {},
  ) {
    super(message);
  }
}

const TYPES: Record<number, string> = {
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
};

/** Pasted pictures travel inside the conversation, as text. */
const MAX_BODY_BYTES = 128 * 1024 * 1024;

/** Answers every request by the first route that fits. */
export function createHttpServer(routes: Route[]): Server {
  return createServer((request, response) => {
    const hangUp = new AbortController();
    response.once('close', () => hangUp.abort());
    answer(routes, request, response, hangUp.signal).catch((error) => {
      if (hangUp.signal.aborted) return;
      if (!(error instanceof ServiceError)) console.error(error);
      sendError(response, error);
    });
  });
}

async function answer(
  routes: Route[],
  request: IncomingMessage,
  response: ServerResponse,
  signal: AbortSignal,
): Promise<void> {
  // Two slashes at the beginning are a path here, and no other address.
  const address = `http://localhost${request.url}`;
  if (!URL.canParse(address)) throw new ServiceError(400, 'The address is not valid.');
  const url = new URL(address);
  const method = request.method === 'HEAD' ? 'GET' : request.method;
  for (const route of routes) {
    const match = route.method === method && route.path.exec(url.pathname);
    if (!match) continue;
    const params = { ...match.groups };
    await route.handle({ request, response, url, params, signal });
    return;
  }
  throw new ServiceError(404, `There is nothing at ${request.method} ${url.pathname}.`);
}

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
}

function sendError(response: ServerResponse, error: unknown): void {
  // Half an answer cannot be taken back; cutting it off tells the caller that it is incomplete.
  if (response.headersSent) {
    response.destroy();
    return;
  }
  const status = error instanceof ServiceError ? error.status : 500;
  const details = error instanceof ServiceError ? error.details : {};
  if (details.retryAfterSeconds !== undefined) {
    response.setHeader('retry-after', details.retryAfterSeconds);
  }
  sendJson(response, status, {
    type: 'error',
    error: {
      message: messageOf(error),
      type:
        details.type ?? TYPES[status] ?? (status < 500 ? 'invalid_request_error' : 'server_error'),
      param: details.param ?? null,
      code: details.code ?? null,
    },
  });
}

export async function readBody(request: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new ServiceError(413, 'The request is too large.');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export async function readJson(request: IncomingMessage): Promise<JsonRecord> {
  const content = await readBody(request);
  let body: unknown;
  try {
    body = JSON.parse(content.toString('utf8'));
  } catch {
    throw new ServiceError(400, 'The body is not valid JSON.');
  }
  const fields = record(body);
  if (!fields) throw new ServiceError(400, 'The body must be a JSON object.');
  return fields;
}
