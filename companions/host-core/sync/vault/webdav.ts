/*
 * Turns the few file operations of a vault into WebDAV requests and every failed answer into a
 * SyncError. A call on the folder object goes through ask, which sends the request, hands back the
 * statuses its caller expects and throws for the rest. Listings are cut into single entries,
 * parsed one at a time and filtered by name. All calls on one folder share a WebDav object, which
 * counts requests and follows the server's clock by the Date header of its answers.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { XMLParser } from 'fast-xml-parser';
import { type Dispatcher, request } from 'undici';
import { isRefusedByProxy } from '#shared/network';
import { type JsonRecord, record, recordsOf, withoutEnd } from '#shared/values';
import { SyncError, type SyncFailure } from '../failure.ts';
import { SLICE_MS } from '../slices.ts';
import type { RemoteFile, RemoteFolder, VaultFolder } from './folder.ts';
import { isVaultName } from './names.ts';

export interface WebDavConnection {
  /** With an end of "/" or without. */
  endpoint: string;
  username: string;
  password: string;
  /** Of the vault, below the endpoint. */
  directory: string;
  /** The way to the server. */
  dispatcher: Dispatcher;
  signal?: AbortSignal | undefined;
}

interface Answer {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  body: Buffer;
}

interface Question {
  method: string;
  path: string;
  headers?: Record<string, string>;
  body?: Buffer | string;
  maxBytes?: number;
  /** Statuses that the caller reads for itself. */
  expected: readonly number[];
}

const SILENCE_MS = 30_000;
/** A slow line still brings so much in a second. */
const SLOWEST_BYTES_PER_MS = 8;
const MAX_LISTING_BYTES = 16 * 1024 * 1024;
const PROPERTIES = `<?xml version="1.0" encoding="utf-8"?>
<propfind xmlns="DAV:"><prop><getcontentlength/><getlastmodified/></prop></propfind>`;

const FAILURES: Record<number, [SyncFailure, string]> = {
  401: ['AUTH', 'the server refuses the user name or the password'],
  403: ['PERMISSION', 'the server does not let this account do that'],
  404: ['NOT_FOUND', 'there is no such folder on the server'],
  405: ['UNSUPPORTED', 'the server does not know the request'],
  409: ['NOT_FOUND', 'the folder above the vault is missing'],
  412: ['CONFLICT', 'the server has another file there'],
  413: ['QUOTA', 'the file is too large for the server'],
  429: ['RATE_LIMIT', 'the server wants fewer requests'],
  501: ['UNSUPPORTED', 'the server does not know the request'],
  507: ['QUOTA', 'the storage is full'],
};

/** Entities are left as they are: the names of a vault have none, and others are nobody's matter. */
const xml = new XMLParser({ removeNSPrefix: true, processEntities: false, parseTagValue: false });

/** Longest description of one file in a listing. */
const MAX_ENTRY_LENGTH = 64 * 1024;
/**
 * The character after the name keeps a responsedescription element from passing for a response.
 */
const ENTRY_START = /<(?:[\w.-]+:)?response[\s>]/;
const ENTRY_END = /<\/(?:[\w.-]+:)?response\s*>/g;

/** The entries of a listing, one by one: read at once, a long one would hold everybody up. */
function* entriesOf(listing: string): Generator<JsonRecord> {
  let from = 0;
  for (const { 0: end, index } of listing.matchAll(ENTRY_END)) {
    const until = index + end.length;
    // An entry that is too long becomes an empty text, which has no start tag and is skipped. The
    // position still moves on, so the next entry is read as usual.
    const text = until - from > MAX_ENTRY_LENGTH ? '' : listing.slice(from, until);
    from = until;
    const start = text.search(ENTRY_START);
    const entry = start < 0 ? undefined : record(record(xml.parse(text.slice(start)))?.response);
    if (entry) yield entry;
  }
}

function fileOf({ href, propstat }: JsonRecord): RemoteFile {
  // A response may hold one propstat or several. Their properties are merged into one object,
  // where a later one wins.
  const found = recordsOf(Array.isArray(propstat) ? propstat : [propstat]);
  const values = Object.assign({}, ...found.map(({ prop }) => record(prop)));
  // Tag values stay strings, so "0" is truthy and gives 0 bytes. An empty length becomes NaN and
  // is left out, where Number('') would make it 0.
  const bytes = Number(values.getcontentlength || Number.NaN);
  const modifiedAt = Date.parse(String(values.getlastmodified));
  return {
    // Servers answer with paths or with whole addresses.
    name: String(href).trim().split('/').at(-1) ?? '',
    ...(Number.isFinite(bytes) && { bytes }),
    ...(modifiedAt && { modifiedAt }),
  };
}

function retryAfter({ headers }: Answer, now: number): number | undefined {
  const given = String(headers['retry-after'] ?? '');
  if (!given) return undefined;
  // The header holds seconds or a date: "120" gives 120000 ms, and a date is measured against the
  // server's clock. A date that has passed gives 0, an unreadable one nothing.
  const ms = /^\d+$/.test(given) ? Number(given) * 1000 : Date.parse(given) - now;
  return Number.isFinite(ms) ? Math.max(0, ms) : undefined;
}

function failureOf(answer: Answer, now: number): SyncError {
  const { status } = answer;
  const wait = retryAfter(answer, now);
  if (status >= 300 && status < 400) {
    return new SyncError('REDIRECT', `the server sends requests elsewhere (${status})`);
  }
  // Only a 503 that names a waiting time counts as a rate limit; without one it falls through to
  // the general server failure.
  if (status === 503 && wait !== undefined) {
    return new SyncError('RATE_LIMIT', 'the server is busy (503)', wait);
  }
  const [failure, text] = FAILURES[status] ?? ['SERVER', 'the server failed'];
  return new SyncError(failure, `${text} (${status})`, wait);
}

function brokenOff(error: unknown): SyncError {
  if (error instanceof SyncError) return error;
  // The code may stand on the error itself or on the cause that it wraps.
  const code = String(record(error)?.code ?? record(record(error)?.cause)?.code ?? '');
  if (/TIMEOUT|TIMEDOUT/.test(code)) {
    return new SyncError('TIMEOUT', `the server is silent (${code})`);
  }
  const what = isRefusedByProxy(error) ? 'the proxy refuses the connection' : 'no connection';
  return new SyncError('NETWORK', code ? `${what} (${code})` : what);
}

/** Requests to one WebDAV server. Redirections are never followed, so the password stays there. */
export class WebDav {
  requests = 0;
  /** How far the server's clock is ahead. */
  #ahead = 0;
  readonly #connection: WebDavConnection;
  readonly #root: string;

  constructor(connection: WebDavConnection) {
    this.#connection = connection;
    // Each part is encoded by itself, so the slashes between them stay separators: "/a vault/x"
    // gives "a%20vault" and "x".
    const folders = connection.directory.split('/').filter(Boolean).map(encodeURIComponent);
    this.#root = [withoutEnd(connection.endpoint, '/'), ...folders].join('/');
  }

  now(): number {
    return Date.now() + this.#ahead;
  }

  /**
   * Callers see a SyncError for a broken connection as well as for an unexpected status. A status
   * listed as expected never throws, even 404 or 412.
   */
  async ask(question: Question): Promise<Answer> {
    const answer = await this.#send(question).catch((error) => {
      throw brokenOff(error);
    });
    if (question.expected.includes(answer.status)) return answer;
    throw failureOf(answer, this.now());
  }

  async #send(question: Question, isRepeated = false): Promise<Answer> {
    const { method, path, headers, body, maxBytes = MAX_LISTING_BYTES } = question;
    const { username, password, dispatcher, signal } = this.#connection;
    // The answer may come only after the whole body has gone up, so a large upload gets more time:
    // 800000 bytes add 100000 ms to the 30000.
    const silence = SILENCE_MS + Math.ceil((body?.length ?? 0) / SLOWEST_BYTES_PER_MS);
    // Counted before sending, so failed and repeated requests count too.
    this.requests += 1;
    try {
      const {
        statusCode,
        headers: said,
        body: content,
      } = await request(this.#root + path, {
        method: method as Dispatcher.HttpMethod,
        headers: {
          authorization: `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`,
          ...headers,
        },
        ...(body !== undefined && { body }),
        dispatcher,
        signal,
        headersTimeout: silence,
        bodyTimeout: SILENCE_MS,
      });
      const date = Date.parse(String(said.date ?? ''));
      // A missing or unreadable date gives NaN and leaves the last known difference in place.
      if (date) this.#ahead = date - Date.now();
      const parts: Buffer[] = [];
      let size = 0;
      for await (const part of content as AsyncIterable<Buffer>) {
        size += part.length;
        // Checked part by part, so a body that is too long is never held whole. Throwing here
        // leaves the loop, which also destroys the stream.
        if (size > maxBytes) throw new SyncError('LIMIT_EXCEEDED', 'the server sends too much');
        parts.push(part);
      }
      return { status: statusCode, headers: said, body: Buffer.concat(parts) };
    } catch (error) {
      // A server closes connections that rest; what only reads may be asked once more.
      const isSafe = method === 'GET' || method === 'PROPFIND';
      const isClosed = /^(UND_ERR_SOCKET|ECONNRESET|EPIPE)$/.test(String(record(error)?.code));
      // A PUT, DELETE or MKCOL may have taken effect before the connection broke, so it is left to
      // the caller. The flag limits the repeat to one.
      if (isSafe && isClosed && !isRepeated) return this.#send(question, true);
      throw error;
    }
  }

  /** True for a folder that was not there. */
  async makeFolder(path: string): Promise<boolean> {
    // A server answers 405 to MKCOL where something already exists, so that is no failure here.
    const { status } = await this.ask({ method: 'MKCOL', path, expected: [200, 201, 405] });
    return status !== 405;
  }

  /** Makes the vault's own folder, and what is missing above it. */
  async makeRoot(): Promise<void> {
    const { endpoint, directory } = this.#connection;
    const parts = directory.split('/').filter(Boolean);
    // Goes from the top down, since a folder can't be made below a missing one: for "a/b" it makes
    // "a" first, then "a/b".
    for (let depth = 1; depth <= parts.length; depth += 1) {
      const above = new WebDav({
        ...this.#connection,
        endpoint,
        directory: parts.slice(0, depth).join('/'),
      });
      // The path "/" is the folder at this depth, because the object's root already ends there.
      await above.makeFolder('/');
      this.requests += above.requests;
    }
  }

  /** The files of a folder; nothing when it is not there. */
  async list(path: string, isOurs: (name: string) => boolean): Promise<RemoteFile[] | undefined> {
    const { status, body } = await this.ask({
      method: 'PROPFIND',
      path,
      headers: { depth: '1', 'content-type': 'application/xml; charset=utf-8' },
      body: PROPERTIES,
      expected: [200, 207, 404],
    });
    if (status === 404) return undefined;
    if (status === 200) throw new SyncError('NOT_FOUND', 'a website answers there, and no WebDAV');
    const files: RemoteFile[] = [];
    let isListing = false;
    let start = performance.now();
    for (const entry of entriesOf(body.toString())) {
      const file = fileOf(entry);
      // Set before the name is checked, so a folder without vault files gives an empty list, while
      // an answer without any entry fails below.
      isListing = true;
      if (isOurs(file.name)) files.push(file);
      if (performance.now() - start < SLICE_MS) continue;
      // Lets other work run once a slice of time is used up, then starts a new slice.
      await turn();
      start = performance.now();
    }
    // Each folder lists itself. Taken for an empty one, another answer would cost a new vault.
    if (!isListing) throw new SyncError('SERVER', 'the listing can’t be read');
    return files;
  }
}

/** The folder of a vault on a WebDAV server. */
export function createWebDavFolder(connection: WebDavConnection, isStrict: boolean): RemoteFolder {
  const server = new WebDav(connection);
  const pathOf = (folder: VaultFolder, name: string) => `/${folder}/${name}`;
  return {
    // A getter, because a plain property would keep the count from when the object was made.
    get requests() {
      return server.requests;
    },
    now: () => server.now(),
    list: (folder) => server.list(`/${folder}/`, isVaultName),
    async get(folder, name, maxBytes) {
      const path = pathOf(folder, name);
      const { status, body } = await server.ask({
        method: 'GET',
        path,
        maxBytes,
        expected: [200, 404],
      });
      return status === 200 ? body : undefined;
    },
    async put(folder, name, content) {
      const { status } = await server.ask({
        method: 'PUT',
        path: pathOf(folder, name),
        headers: {
          'content-type': 'application/octet-stream',
          ...(isStrict && { 'if-none-match': '*' }),
        },
        body: content,
        expected: [200, 201, 204, 412],
      });
      // False means that the name is taken. Without isStrict no condition is sent, and a file of
      // that name may be overwritten.
      return status !== 412;
    },
    async remove(folder, name) {
      const path = pathOf(folder, name);
      // A file that is already gone counts as removed.
      await server.ask({ method: 'DELETE', path, expected: [200, 202, 204, 404] });
    },
    async create() {
      await server.makeRoot();
      // Existing folders are accepted, so this can run again after stopping halfway. Only the
      // heads folder decides whether the vault is new.
      const isFirst = await server.makeFolder('/heads/');
      await server.makeFolder('/packs/');
      await server.makeFolder('/keys/');
      return isFirst;
    },
  };
}
