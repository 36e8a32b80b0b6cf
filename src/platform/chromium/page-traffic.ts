/*
 * Pauses requests of a page through the browser's Fetch domain and decides about each: refuse it,
 * let the network answer, or answer it here. A paused request passes the filter, then the check
 * for documents, then the search for an answerer. The answerer's response is read into memory and
 * sent back as base64. Every path has to send a reply, because a paused request waits until it
 * gets one.
 */
import type { Protocol } from 'devtools-protocol';
import type { SchemeRequest, SchemeResponse } from '../contract/schemes.ts';
import type { ProtocolSession } from './browser/connection.ts';
import { FILE_ORIGINS } from './page-files.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;
export type Answerer = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>;

export interface PageTrafficOptions {
  /** Who answers for an address; nobody for what the network answers. */
  answererOf(url: URL): Answerer | undefined;
  /** The schemes that have an answerer. */
  schemes(): readonly string[];
  /** Whether a document may load. */
  allowsDocument(request: Paused): boolean;
}

/** A part of a file is answered in pieces of this size: whole videos would fill the pipe. */
const PIECE = 2 * 1024 * 1024;

/**
 * Gathers a body into one buffer of at most `limit` bytes; no body gives an empty one. Bytes that
 * are in memory already are wrapped, not copied.
 */
async function read(body: SchemeResponse['body'], limit: number): Promise<Buffer> {
  if (!body) return Buffer.alloc(0);
  if (body instanceof Uint8Array) {
    return Buffer.from(body.buffer, body.byteOffset, Math.min(body.byteLength, limit));
  }
  const parts: Uint8Array[] = [];
  let length = 0;
  for await (const part of body) {
    parts.push(part);
    length += part.byteLength;
    // Leaving the loop also ends the iterator, so the rest of a stream isn't read.
    if (length >= limit) break;
  }
  // The last part may reach beyond the limit and is cut here.
  return Buffer.concat(parts).subarray(0, limit);
}

/** Shortens the answer to a request for a part of a file; the page asks for the rest by itself. */
function shorten(headers: Record<string, string>, length: number): void {
  const name = Object.keys(headers).find((key) => key.toLowerCase() === 'content-range');
  // A header that is absent or of another form, such as one without a start, is left as it is.
  const range = /^bytes (\d+)-\d+\/(.+)$/.exec((name && headers[name]) ?? '');
  if (!name || !range) return;
  // The end of a range is inclusive, hence the 1 taken off. With 2097152 bytes read, `bytes
  // 100-9999999/10000000` becomes `bytes 100-2097251/10000000`; the total stays.
  headers[name] = `bytes ${range[1]}-${Number(range[1]) + length - 1}/${range[2]}`;
}

/** Answers the requests of a page that the network cannot, and decides about its documents. */
export class PageTraffic {
  readonly #options: PageTrafficOptions;
  #session: ProtocolSession | undefined;
  #filter: ((url: string) => boolean) | null = null;
  /**
   * Shared by the requests being answered for the current document. It is replaced after each
   * abort, since an aborted controller stays aborted.
   */
  #document = new AbortController();

  constructor(options: PageTrafficOptions) {
    this.#options = options;
  }

  attach(session: ProtocolSession): void {
    this.#session = session;
    // Listening comes before enabling, so that no paused request is missed.
    session.on('Fetch.requestPaused', (event) => this.#decide(session, event));
    this.#enable();
  }

  /** Called for every request; false cancels it. */
  setFilter(filter: ((url: string) => boolean) | null): void {
    if (this.#filter === filter) return;
    const wasOn = this.#filter !== null;
    this.#filter = filter;
    // The patterns depend only on whether there is a filter. Exchanging one filter for another
    // needs no message, because `#decide` reads the current one.
    if (wasOn !== (filter !== null)) this.#enable();
  }

  /** The document that asked is going away. */
  abort(): void {
    this.#document.abort();
    this.#document = new AbortController();
  }

  /**
   * Chooses which requests are paused: all of them with a filter, otherwise only files, the
   * schemes with an answerer, and documents. The schemes are read at this moment. Before `attach`
   * nothing is sent; `attach` calls this again and so picks up a filter set earlier.
   */
  #enable(): void {
    const patterns: Protocol.Fetch.RequestPattern[] = this.#filter
      ? [{ urlPattern: '*' }]
      : [
          { urlPattern: FILE_ORIGINS },
          ...this.#options.schemes().map((scheme) => ({ urlPattern: `${scheme}:*` })),
          { urlPattern: '*', resourceType: 'Document' },
        ];
    this.#session?.post('Fetch.enable', { patterns });
  }

  #decide(session: ProtocolSession, event: Paused): void {
    const { requestId, request, resourceType } = event;
    if (this.#filter && !this.#filter(request.url)) {
      session.post('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      return;
    }
    if (resourceType === 'Document' && !this.#options.allowsDocument(event)) {
      session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const answerer = this.#options.answererOf(new URL(request.url));
    if (!answerer) session.post('Fetch.continueRequest', { requestId });
    else this.#answer(session, event, answerer);
  }

  async #answer(session: ProtocolSession, event: Paused, answerer: Answerer): Promise<void> {
    const { requestId, request } = event;
    const headers = Object.fromEntries(
      Object.entries(request.headers).map(([name, value]) => [name.toLowerCase(), value]),
    );
    // Taken before the first wait, so that a later `abort` still reaches this request although it
    // puts a new controller in place.
    const { signal } = this.#document;
    try {
      const response = await answerer({
        method: request.method,
        url: request.url,
        headers,
        signal,
      });
      const isPart = response.status === 206;
      // Only a partial answer may be cut: the page would not ask for the rest of a whole one.
      const body = await read(response.body, isPart ? PIECE : Number.POSITIVE_INFINITY);
      const answered = { ...response.headers };
      if (isPart) shorten(answered, body.length);
      // The answerer's content-length is replaced by the size of what is really sent, which may be
      // less after the cut.
      session.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: response.status,
        responseHeaders: Object.entries(answered)
          .filter(([name]) => name.toLowerCase() !== 'content-length')
          .concat([['content-length', String(body.length)]])
          .map(([name, value]) => ({ name, value })),
        body: body.toString('base64'),
      });
    } catch {
      // Reached when the answerer fails and also when its body breaks off while being read.
      session.post('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    }
  }
}
