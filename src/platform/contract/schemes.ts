/** An address scheme of the application's own, such as "plugin-asset:". */
export interface SchemeOptions {
  scheme: string;
  /** Addresses have a host and resolve relative ones. */
  standard?: boolean;
  /** Counts as a secure origin. */
  secure?: boolean;
  fetch?: boolean;
  cors?: boolean;
  /** Answers parts of a file, for video. */
  stream?: boolean;
}

export interface SchemeRequest {
  method: string;
  url: string;
  /** Names in lower case. */
  headers: Record<string, string>;
  /** Aborted when the page no longer wants the answer. */
  signal: AbortSignal;
}

export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body?: Uint8Array | AsyncIterable<Uint8Array>;
}

export interface UrlSchemes {
  /** All schemes in one call, before ready. */
  register(schemes: SchemeOptions[]): void;
  /** After ready, before a window loads. Serves the pages of every session. */
  handle(
    scheme: string,
    handler: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>,
  ): void;
}
