/*
 * Answers the HTTP side of the MCP server: it turns a request into a JSON-RPC message, has
 * `answer` work on it, and writes the reply. The head is judged first, so a caller with a foreign
 * origin, path or token is refused before its body is read. The body then passes through the
 * checks of version, session and id. The handler's state is a set of session ids in memory:
 * "initialize" adds one, DELETE removes it, and other methods must name one that is still there.
 */
import { createHash, randomUUID, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { headerOf, isLocalRequest } from '#main/core';
import { messageOf } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import { type AnswerRequest, MCP_COMPATIBLE_PROTOCOL_VERSIONS, rpcError } from './protocol.ts';
import { errorInfo } from './results.ts';

/** Largest body of a request, in bytes. */
const MAX_REQUEST_BYTES = 2 * 1024 * 1024;

/** Most clients that are remembered; the oldest goes first. */
const MAX_MCP_SESSIONS = 32;

const METHODS = 'POST, DELETE, OPTIONS';
const PREFLIGHT_HEADERS = {
  Allow: METHODS,
  'Access-Control-Allow-Methods': METHODS,
  'Access-Control-Allow-Headers':
    'Authorization, Content-Type, Mcp-Session-Id, MCP-Protocol-Version, X-Wexa-Desktop-Token',
};

interface Answer {
  status: number;
  body?: unknown;
  headers?: Record<string, string>;
}

const refused = (status: number, error: string, headers?: Answer['headers']): Answer => ({
  status,
  body: { error },
  headers,
});

const unknownSession = refused(404, 'unknown MCP session');

/**
 * `timingSafeEqual` throws for inputs of different lengths. Digests are 32 bytes long whatever was
 * sent, so a token of the wrong length is simply unequal.
 */
const digest = (text: string) => createHash('sha256').update(text).digest();

/** Fails for a body that is too large, and closes its connection. */
async function readBody(request: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length;
    // Checked before the piece is kept, so no more than the limit is gathered. A body of exactly
    // 2,097,152 bytes still passes.
    if (size > MAX_REQUEST_BYTES) {
      request.socket.destroy();
      throw new Error('MCP request exceeds 2 MiB');
    }
    pieces.push(piece);
  }
  // Decoded only once joined, since a character of several bytes may be split between two pieces.
  // An empty body fails in the parser.
  return JSON.parse(Buffer.concat(pieces).toString('utf8'));
}

/** Serves the protocol at "/mcp" to those on this machine who know the token. */
export function createEndpoint({ token, answer }: { token: string; answer: AnswerRequest }) {
  const secret = digest(token);
  /** The oldest first. */
  const sessions = new Set<string>();

  function isAuthorized(request: IncomingMessage): boolean {
    const bearer = /^Bearer (.*)$/.exec(headerOf(request, 'authorization') ?? '')?.[1]?.trim();
    // The second header counts only without a bearer token: a wrong bearer is refused even if the
    // right token stands here.
    const given = bearer ?? headerOf(request, 'x-wexa-desktop-token');
    return timingSafeEqual(digest(given ?? ''), secret);
  }

  /** Refuses by the head of a request. What passes is worth reading. */
  function answerHead(request: IncomingMessage): Answer | undefined {
    if (!isLocalRequest(request)) return refused(403, 'origin not allowed');
    const { method, url = '' } = request;
    // Comes before the check of the token, because browsers send a preflight without credentials.
    if (method === 'OPTIONS') return { status: 204, headers: PREFLIGHT_HEADERS };
    // Lets "/mcp", "/mcp/" and "/mcp?a=1" through, but not "/mcpx" or "/mcp/a".
    if (!/^\/mcp\/?(?:\?|$)/.test(url)) return refused(404, 'not found');
    if (!isAuthorized(request)) {
      return refused(401, 'unauthorized', { 'WWW-Authenticate': 'Bearer' });
    }
    if (method === 'DELETE') {
      const isEnded = sessions.delete(headerOf(request, 'mcp-session-id') ?? '');
      return isEnded ? { status: 204 } : unknownSession;
    }
    if (method === 'POST') return undefined;
    const message = method === 'GET' ? 'SSE stream not supported' : 'method not allowed';
    return refused(405, message, { Allow: METHODS });
  }

  function openSession(): string {
    const [oldest] = sessions;
    // A set keeps the order of insertion, and use doesn't move an id. The 33rd client thus pushes
    // out the one that opened first, even if it is active; that one gets a 404 on its next call.
    if (oldest && sessions.size >= MAX_MCP_SESSIONS) sessions.delete(oldest);
    const id = randomUUID();
    sessions.add(id);
    return id;
  }

  async function answerBody(request: IncomingMessage, body: JsonRecord): Promise<Answer> {
    const { id = null, method: given, params } = body;
    if ('jsonrpc' in body && body.jsonrpc !== '2.0') {
      return { status: 200, body: rpcError(id, 'invalid', 'jsonrpc must be "2.0"') };
    }
    const method = typeof given === 'string' ? given : '';
    const version = headerOf(request, 'mcp-protocol-version');
    if (version !== undefined && !MCP_COMPATIBLE_PROTOCOL_VERSIONS.includes(version ?? '')) {
      return refused(400, 'unsupported MCP protocol version');
    }
    if (method !== 'initialize') {
      const session = headerOf(request, 'mcp-session-id');
      if (!session) return refused(400, 'Mcp-Session-Id is required');
      if (!sessions.has(session)) return unknownSession;
    }
    // Asks for the member and not its value, as an `id` of null still counts as one. Notifications
    // end here and don't reach `answer`.
    if (!Object.hasOwn(body, 'id')) {
      return method.startsWith('notifications/')
        ? { status: 202 }
        : refused(400, 'JSON-RPC id is required');
    }
    const reply = await answer(id, method, record(params) ?? {});
    if (!reply) return { status: 202 };
    // Opened only after the answer is there, so an "initialize" that throws neither adds a session
    // nor pushes out the oldest.
    const headers = method === 'initialize' ? { 'Mcp-Session-Id': openSession() } : undefined;
    return { status: 200, body: reply, headers };
  }

  async function answerRequest(request: IncomingMessage): Promise<Answer> {
    const refusal = answerHead(request);
    if (refusal) return refusal;
    let body: unknown;
    try {
      body = await readBody(request);
    } catch (error) {
      // Errors of the protocol travel in the body under status 200. The id is null, as none could
      // be read.
      return {
        status: 200,
        body: rpcError(null, 'unreadable', messageOf(error) || 'invalid JSON'),
      };
    }
    const message = record(body);
    if (!message) {
      const why = 'JSON-RPC request must be an object';
      return { status: 200, body: rpcError(null, 'invalid', why) };
    }
    return answerBody(request, message).catch((error) => ({
      status: 200,
      body: rpcError(message.id, 'internal', 'internal error', errorInfo(error)),
    }));
  }

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { status, body, headers } = await answerRequest(request);
    // Without a body, as for 202 and 204, the headers about content are left out, too.
    const text = body === undefined ? undefined : JSON.stringify(body);
    response.writeHead(status, {
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
      ...(text !== undefined && {
        'Content-Type': 'application/json',
        'Content-Length': Buffer.byteLength(text),
      }),
      ...headers,
    });
    response.end(text);
  };
}
