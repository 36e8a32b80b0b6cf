/*
 * Sends a plugin's HTTP request and answers with status, headers and the whole body as text. The
 * handler first checks the address against the hosts that the plugin declared, then runs the
 * exchange under a limit for its run. The exchange follows redirects itself, so that the next
 * address passes the same check before anything is sent there. Failures of the network become
 * coded errors, and an answer, even a refusing one, is audited by its last address.
 */
import type { Dispatcher } from 'undici';
import { withTimeLimit } from '#main/core';
import { reasonOf } from '#main/network';
import { isCredentialHeader, loggableUrl, networkRefusalBehind } from '#shared/network';
import { record, stringOf } from '#shared/values';
import { apiError, denied, invalid } from '../api-error.ts';
import type { Handler, HostCall } from '../handler.ts';
import { createRunLimit } from '../limit.ts';
import { assertEgress, headersOf } from './domains.ts';

/** The answer to a plugin's request, also when the server refuses. */
export interface NetFetchResponse {
  status: number;
  /** By names in lower case. */
  headers: Record<string, string>;
  bodyText: string;
}

const NET_FETCH_MAX_REDIRECTS = 5;
const DEFAULT_TIMEOUT_MS = 15_000;
const MAX_TIMEOUT_MS = 10 * 60_000;
const MAX_BODY_BYTES = 32 * 1024 * 1024;
const MAX_REQUESTS_AT_ONCE = 16;

/** Advice for the plugin's author. */
const LOCAL =
  'in the own network, name the address itself, or a host that ends in .local, .lan or .internal';

type Body = string | Uint8Array<ArrayBuffer> | undefined;

/**
 * Null and undefined mean no body, while an empty string stays one. A Uint8Array is copied, an
 * ArrayBuffer merely viewed. A plain object is refused, not turned into text.
 */
function bodyOf(given: unknown): Body {
  if (given === undefined || given === null) return undefined;
  if (typeof given === 'string') return given;
  if (given instanceof Uint8Array) return new Uint8Array(given);
  if (given instanceof ArrayBuffer) return new Uint8Array(given);
  throw invalid('body must be a string or bytes');
}

/**
 * Zero is a limit of its own; negative numbers, NaN and other types get the default. 900,000 is
 * cut to 600,000.
 */
const timeoutOf = (given: unknown) =>
  typeof given === 'number' && given >= 0 ? Math.min(given, MAX_TIMEOUT_MS) : DEFAULT_TIMEOUT_MS;

async function readBody({ body }: Response): Promise<string> {
  const decoder = new TextDecoder();
  let size = 0;
  let text = '';
  // Counted while it arrives, so that an endless answer fails at the limit instead of filling the
  // memory. Leaving the loop by the throw also cancels the stream.
  for await (const chunk of body ?? []) {
    size += chunk.byteLength;
    if (size > MAX_BODY_BYTES) {
      throw apiError('PAYLOAD_TOO_LARGE', `the answer is larger than ${MAX_BODY_BYTES} bytes`);
    }
    // A character can be split between two chunks, as the three bytes of "€" may be; `stream`
    // keeps its beginning for the next call.
    text += decoder.decode(chunk, { stream: true });
  }
  return text + decoder.decode();
}

/** How long the server asks to be left alone. */
const retryAfterHeader = (headers: Headers) =>
  headers.get('retry-after-ms') ?? headers.get('retry-after') ?? undefined;

/** "net.fetch": one exchange, whose every address has to be declared. */
export function createPluginFetch(dispatcher: Dispatcher): Handler {
  const limit = createRunLimit(MAX_REQUESTS_AT_ONCE);

  async function exchange(call: HostCall, first: string, request: Record<string, unknown>) {
    // Made once for the whole chain: redirects and the reading of the body share this time, and
    // the end of the call stops them too.
    const signal = withTimeLimit(call.signal, timeoutOf(request.timeoutMs));
    const headers = headersOf(request.headers);
    let method = stringOf(request.method, 'GET');
    let body = bodyOf(request.body);
    let url = first;

    for (let redirects = 0; ; redirects++) {
      // With "manual", `fetch` hands the redirect back instead of going to an address that nobody
      // has checked.
      const init: object = { method, headers, body, signal, dispatcher, redirect: 'manual' };
      const response = await fetch(url, init);
      const location = response.headers.get('location');
      // A 304, or any other 3xx without a location, is a final answer.
      if (response.status < 300 || response.status > 399 || !location) {
        return { url, response, bodyText: await readBody(response) };
      }
      await response.body?.cancel();
      // Counts from 0, so five redirects are followed and the answer to the sixth request may not
      // be another one.
      if (redirects === NET_FETCH_MAX_REDIRECTS) {
        throw apiError('UNAVAILABLE', `too many redirects: ${first}`);
      }

      const next = new URL(location, url);
      assertEgress(call, next.href);
      // Scheme and port belong to the origin, so going from http to https on one host drops
      // credentials as well. They stay dropped if a later redirect leads back.
      if (next.origin !== new URL(url).origin) {
        for (const name of [...headers.keys()]) {
          if (isCredentialHeader(name)) headers.delete(name);
        }
      }
      // "See other": what was sent has arrived.
      if (response.status === 303 && method.toUpperCase() !== 'HEAD') {
        method = 'GET';
        body = undefined;
        for (const name of [...headers.keys()]) {
          if (name.startsWith('content-')) headers.delete(name);
        }
      }
      url = next.href;
    }
  }

  return async (call, given) => {
    const request = record(given) ?? {};
    const url = stringOf(request.url);
    if (!/^https?:\/\//i.test(url)) throw invalid('only http(s) URLs allowed');
    assertEgress(call, url);

    const answer = await limit(call.run, () => exchange(call, url, request)).catch((error) => {
      // Has to come first: `fetch` wraps what fails on the connection in a TypeError, which would
      // end as NETWORK_ERROR below.
      const refused = networkRefusalBehind(error);
      if (refused?.reason === 'non-public-address') throw denied(`${refused.message}; ${LOCAL}`);
      if (refused) throw denied(refused.message);
      if (error?.name === 'TimeoutError') throw apiError('TIMEOUT', 'the server took too long');
      if (error instanceof TypeError) throw apiError('NETWORK_ERROR', reasonOf(error));
      throw error;
    });
    const { status, headers } = answer.response;
    const isRefused = status >= 400;
    call.audit({
      ok: !isRefused,
      url: loggableUrl(answer.url),
      status,
      ...(isRefused && retryAfterHeader(headers) && { retryAfter: retryAfterHeader(headers) }),
    });
    return {
      status,
      headers: Object.fromEntries(headers),
      bodyText: answer.bodyText,
    } satisfies NetFetchResponse;
  };
}
