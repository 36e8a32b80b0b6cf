import type { Protocol } from 'devtools-protocol';
import type { KeyPress, PageSite } from '../../contract/pages.ts';
import type { SchemeRequest, SchemeResponse } from '../../contract/schemes.ts';
import { MEDIA_ADDRESS } from '../page/files.ts';
import { KEY_IS_KEPT, KEY_PASSES, KEY_PATH, SECRET_HEADER } from '../page/scripts/messages.ts';
import type { ProtocolSession } from './connection.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;
export type Answerer = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>;

/** The page that a request comes from. */
export interface TrafficSource {
  /** Whether the network may be asked for the address. */
  allows(url: string): boolean;
  /** Whether a file of this computer may be read. */
  allowsFile(url: string): Promise<boolean>;
  /** Whether an address scheme of the application's own answers the page. */
  allowsScheme(scheme: string): boolean;
  /** Whether a document may load in the frame. */
  allowsDocument(url: string, frameId: string): boolean;
  /** Whether a key is kept from the page. `secret` proves that the page itself did not ask. */
  keepsKey(key: KeyPress, secret: string | undefined): boolean;
  /** Whether a picture or sound may come from the web. `mark` is what follows a "#" in its address. */
  allowsPicture(url: URL, mark: string): boolean;
  /** Whether the server may send a document's request elsewhere. */
  allowsRedirect(url: string, frameId: string): boolean;
  /** The source of the page's files when they are none of the application's. */
  readonly site: PageSite | undefined;
  /** Aborted when the document that asks is going away. */
  readonly signal: AbortSignal;
}

export interface TrafficOptions {
  /** Patterns of the addresses that `answererOf` knows. */
  ownAddresses: readonly string[];
  /** The part that answers for an address; nothing for addresses of the network. */
  answererOf(url: URL, source: TrafficSource | undefined): Answerer | undefined;
  /** The credentials for the proxy in force. */
  proxyCredentials(): { username: string; password: string } | undefined;
  /** Nothing for requests of the browser's own. */
  sourceOf(frameId: string): TrafficSource | undefined;
}

/** How long the press that allows a picture may still be on its way when the picture is asked for. */
const PRESS_TIME = 100;

/** Parts of files are cut to this size: whole videos would fill the pipe. */
const PIECE = 4 * 1024 * 1024;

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
    if (length >= limit) break;
  }
  return Buffer.concat(parts).subarray(0, limit);
}

/** Tells the player that this is less than it asked for: then it asks for the rest. */
function shorten(headers: Record<string, string>, length: number): void {
  const range = /^bytes (\d+)-\d+\/(.+)$/.exec(headers['content-range'] ?? '');
  if (!range) return;
  headers['content-range'] = `bytes ${range[1]}-${Number(range[1]) + length - 1}/${range[2]}`;
}

/** The real address of a request; nothing when it was made up. */
function wantedAddress(address: string): URL | undefined {
  if (!address.startsWith(MEDIA_ADDRESS)) return new URL(address);
  try {
    return new URL(decodeURIComponent(address.slice(MEDIA_ADDRESS.length)));
  } catch {
    return undefined;
  }
}

/** The key that a page asks about. The address may also be one that the page made up. */
function keyIn({ searchParams }: URL): KeyPress | undefined {
  const code = searchParams.get('code');
  const type = searchParams.get('type');
  if (!code || (type !== 'down' && type !== 'up')) return undefined;
  const isHeld = (name: string) => searchParams.get(name) === 'true';
  return {
    type,
    code,
    alt: isHeld('alt'),
    control: isHeld('control'),
    meta: isHeld('meta'),
    shift: isHeld('shift'),
  };
}

const lowerNames = (headers: Record<string, string> = {}) =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));

/**
 * Answers the requests of all pages that the network cannot, and decides about their documents.
 * The browser itself asks here: a page's own session would hear of its first request too late.
 */
export class Traffic {
  readonly #browser: ProtocolSession;
  readonly #options: TrafficOptions;

  constructor(browser: ProtocolSession, options: TrafficOptions) {
    this.#browser = browser;
    this.#options = options;
    browser.on('Fetch.requestPaused', (event) => this.#decide(event, browser));
    browser.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
      const credentials = authChallenge.source === 'Proxy' && options.proxyCredentials();
      browser.post('Fetch.continueWithAuth', {
        requestId,
        authChallengeResponse: credentials
          ? { response: 'ProvideCredentials', ...credentials }
          : { response: 'CancelAuth' },
      });
    });
    this.setComplete(false);
  }

  /** Whether every request is looked at, or only those that may need an answer from here. */
  setComplete(complete: boolean): void {
    const patterns: Protocol.Fetch.RequestPattern[] = complete
      ? [{ urlPattern: '*' }]
      : [
          ...this.#options.ownAddresses.map((urlPattern) => ({ urlPattern })),
          { urlPattern: `*${KEY_PATH}?*` },
          { urlPattern: 'file:*' },
          { urlPattern: '*', resourceType: 'Document' },
        ];
    this.#browser.post('Fetch.enable', { patterns, handleAuthRequests: true });
  }

  /**
   * Decides about the pictures and sounds from the web, too, that a page wants. Pages of the web have
   * many of them, and would be slower by that for nothing.
   */
  lookAtPictures(page: ProtocolSession): void {
    page.on('Fetch.requestPaused', (event) => this.#decide(event, page));
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { urlPattern: 'http*', resourceType: 'Image' },
      { urlPattern: 'http*', resourceType: 'Media' },
    ];
    page.post('Fetch.enable', { patterns });
  }

  /** `asking` is who wants to know. */
  #decide(event: Paused, asking: ProtocolSession): void {
    const { requestId, request, resourceType, frameId } = event;
    const proceed = () => asking.post('Fetch.continueRequest', { requestId });
    const refuse = (errorReason: Protocol.Network.ErrorReason) =>
      asking.post('Fetch.failRequest', { requestId, errorReason });
    const source = this.#options.sourceOf(frameId);
    const url = wantedAddress(request.url);
    const isDocument = resourceType === 'Document';
    if (isDocument && source) {
      const mayFollow = !event.redirectedRequestId || source.allowsRedirect(request.url, frameId);
      if (!mayFollow || !source.allowsDocument(request.url, frameId)) {
        refuse('Aborted');
        return;
      }
    }
    if (!url || source?.allows(request.url) === false) {
      // The page that a link stands on stays.
      refuse(isDocument ? 'Aborted' : 'BlockedByClient');
      return;
    }
    if (url.protocol === 'file:') {
      // Nobody has asked for the file of a page that is not known.
      const allowed = source?.allowsFile(request.url) ?? Promise.resolve(false);
      allowed.then((isAllowed) => {
        if (isAllowed) proceed();
        else refuse(isDocument ? 'Aborted' : 'BlockedByClient');
      });
      return;
    }
    if (resourceType === 'Media' && !/^https?:/.test(request.url)) {
      asking.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: 307,
        responseHeaders: [
          { name: 'location', value: MEDIA_ADDRESS + encodeURIComponent(request.url) },
        ],
      });
      return;
    }
    request.url = url.href;
    if (url.pathname === KEY_PATH) {
      // Whoever asks, no server may see the secret.
      const key = keyIn(url);
      const secret = lowerNames(request.headers)[SECRET_HEADER];
      const responseCode = key && source?.keepsKey(key, secret) ? KEY_IS_KEPT : KEY_PASSES;
      asking.post('Fetch.fulfillRequest', { requestId, responseCode });
      return;
    }
    const answerer = this.#options.answererOf(url, source);
    const isAllowed = () => source?.allowsPicture(url, request.urlFragment?.slice(1) ?? '') ?? true;
    if (answerer) this.#answer(event, asking, answerer, source);
    else if (!/^(Image|Media)$/.test(resourceType) || isAllowed()) proceed();
    else {
      setTimeout(() => {
        if (isAllowed()) proceed();
        else refuse('BlockedByClient');
      }, PRESS_TIME);
    }
  }

  async #answer(
    event: Paused,
    asking: ProtocolSession,
    answerer: Answerer,
    source?: TrafficSource,
  ): Promise<void> {
    const { requestId, request } = event;
    const { method, url } = request;
    try {
      const response = await answerer({
        method,
        url,
        headers: lowerNames(request.headers),
        signal: source?.signal ?? new AbortController().signal,
      });
      const isPart = response.status === 206;
      const body = await read(response.body, isPart ? PIECE : Number.POSITIVE_INFINITY);
      const headers = lowerNames(response.headers);
      if (isPart) shorten(headers, body.length);
      if (response.body) headers['content-length'] = String(body.length);
      asking.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: response.status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: body.toString('base64'),
      });
    } catch {
      asking.post('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    }
  }
}
