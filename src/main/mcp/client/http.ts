import { reasonOf } from '#main/network';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { parseSseMessages } from './event-stream.ts';
import {
  MCP_PROTOCOL_VERSION,
  type McpTransport,
  type McpTransportHandlers,
  mcpError,
} from './transport.ts';

const MAX_HTTP_RESPONSE_BYTES = 4 * 1024 * 1024;
const MAX_MCP_REDIRECTS = 5;
/** How long a server may take to end a stream that has brought what was asked for. */
const LAST_WORDS_MS = 1000;

export interface HttpTransportOptions {
  url: string;
  headers: Readonly<Record<string, string>>;
  /** Throws for an address that may not be asked; redirects are judged, too. */
  assertUrlAllowed?: ((url: string) => void) | undefined;
}

/** The facts of a failure beside its message. */
export interface HttpFailure {
  status: number;
  /** The server knew the session once, and does no more. */
  isSessionLost: boolean;
  /** How to sign in, in the words of the server. */
  wwwAuthenticate?: string;
}

/** People put keys behind the path, which are nothing for a message. */
const shown = ({ origin, pathname }: URL) => origin + pathname;

function redirectTarget(response: Response, from: URL): URL {
  const location = response.headers.get('location');
  if (!location) throw mcpError('HTTP_REDIRECT', 'redirect without a location header');
  if (!URL.canParse(location, from.href)) {
    throw mcpError('HTTP_REDIRECT', `invalid redirect from ${shown(from)}`);
  }
  const target = new URL(location, from);
  if (!/^https?:$/.test(target.protocol)) {
    throw mcpError('HTTP_REDIRECT', `unsupported redirect from ${shown(from)}`);
  }
  return target;
}

/** The pieces of a body as text. Fails as soon as it is longer than it may be. */
async function* readBoundedHttpBody(response: Response): AsyncGenerator<string> {
  const tooLarge = () => mcpError('LIMIT_EXCEEDED', 'mcp server response is too large');
  if (Number(response.headers.get('content-length')) > MAX_HTTP_RESPONSE_BYTES) {
    await response.body?.cancel();
    throw tooLarge();
  }
  const decoder = new TextDecoder();
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.byteLength;
    if (size > MAX_HTTP_RESPONSE_BYTES) throw tooLarge();
    yield decoder.decode(piece, { stream: true });
  }
}

async function readWhole(response: Response): Promise<unknown[]> {
  let text = '';
  for await (const piece of readBoundedHttpBody(response)) text += piece;
  if (text.trim() === '') return [];
  const body: unknown = JSON.parse(text);
  return Array.isArray(body) ? body : [body];
}

/** Sends each message as a request of its own. The answers come as JSON or as a stream of events. */
export function createHttpTransport(
  { url, headers, assertUrlAllowed }: HttpTransportOptions,
  { onMessage }: McpTransportHandlers,
): McpTransport {
  const closing = new AbortController();
  let session: string | undefined;
  const isHome = (address: URL) => address.origin === new URL(url).origin;

  function headersForMcpRequest(address: URL): Record<string, string> {
    const common = {
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
      'mcp-protocol-version': MCP_PROTOCOL_VERSION,
    };
    // Keys and the session are for the server that the user chose, not for where it points.
    if (!isHome(address)) return common;
    const own = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]);
    return { ...Object.fromEntries(own), ...common, ...(session && { 'mcp-session-id': session }) };
  }

  /** The answer, after all redirects. */
  async function post(body: string, signal: AbortSignal): Promise<Response> {
    let address = new URL(url);
    for (let hop = 0; ; hop += 1) {
      assertUrlAllowed?.(address.href);
      const sent = session;
      const response = await fetch(address, {
        method: 'POST',
        headers: headersForMcpRequest(address),
        body,
        redirect: 'manual',
        signal,
      }).catch((error) => {
        throw mcpError('UNAVAILABLE', `mcp server cannot be reached: ${reasonOf(error)}`);
      });
      const { status, ok } = response;
      if (ok) {
        if (isHome(address)) session = response.headers.get('mcp-session-id') ?? session;
        return response;
      }
      await response.body?.cancel();
      if (status < 300 || status > 399) {
        const wwwAuthenticate = response.headers.get('www-authenticate');
        const failure: HttpFailure = {
          status,
          // Some servers answer 400 to a session that they have forgotten.
          isSessionLost: sent !== undefined && (status === 404 || status === 400),
          ...(wwwAuthenticate && isHome(address) && { wwwAuthenticate }),
        };
        throw mcpError('HTTP_ERROR', `mcp server returned ${status}`, failure);
      }
      const target = redirectTarget(response, address);
      if (hop === MAX_MCP_REDIRECTS) {
        throw mcpError('HTTP_REDIRECT', `too many redirects: ${shown(new URL(url))}`);
      }
      if (!isHome(target)) session = undefined;
      address = target;
    }
  }

  async function exchange(message: JsonRecord, signal: AbortSignal, onAnswer: () => void) {
    const response = await post(JSON.stringify(message), signal);
    const isRequest = message.method !== undefined && message.id !== undefined;
    if (response.status === 202 && !isRequest) return void response.body?.cancel();
    let isAnswered = !isRequest;
    /** What the server says of a request that it could not even read. */
    let complaint: string | undefined;
    const isStream = response.headers.get('content-type')?.includes('text/event-stream');
    const messages = isStream
      ? parseSseMessages(readBoundedHttpBody(response))
      : await readWhole(response);
    for await (const event of messages) {
      onMessage(event);
      const { id, method, error } = record(event) ?? {};
      if (id === null) complaint ??= trimmed(record(error)?.message);
      if (!isRequest || id !== message.id || method !== undefined) continue;
      isAnswered = true;
      onAnswer();
    }
    // Nothing else could bring the answer.
    if (!isAnswered) throw mcpError('UNAVAILABLE', complaint ?? 'mcp server did not answer');
  }

  /** Many servers keep something for each session, and some take no other one beside it. */
  async function endSession(): Promise<void> {
    if (session === undefined) return;
    const address = new URL(url);
    assertUrlAllowed?.(address.href);
    const response = await fetch(address, {
      method: 'DELETE',
      headers: headersForMcpRequest(address),
      redirect: 'manual',
      signal: AbortSignal.timeout(LAST_WORDS_MS),
    });
    await response.body?.cancel();
  }

  return {
    async send(message, timeoutMs, signal) {
      if (closing.signal.aborted) throw mcpError('UNAVAILABLE', 'mcp session is closed');
      const ending = new AbortController();
      const stop = () => ending.abort();
      const stops = signal ? [closing.signal, signal] : [closing.signal];
      let limit = setTimeout(stop, timeoutMs);
      let isAnswered = false;
      for (const other of stops) other.addEventListener('abort', stop);
      if (signal?.aborted) stop();
      try {
        await exchange(message, ending.signal, () => {
          // Read to its end, the connection can be used again.
          isAnswered = true;
          clearTimeout(limit);
          limit = setTimeout(stop, LAST_WORDS_MS);
        });
      } catch (error) {
        if (!isAnswered) throw error;
      } finally {
        clearTimeout(limit);
        for (const other of stops) other.removeEventListener('abort', stop);
      }
    },
    async close() {
      if (closing.signal.aborted) return;
      closing.abort();
      // Not every server ends sessions, or is still there.
      await endSession().catch(() => {});
    },
  };
}
