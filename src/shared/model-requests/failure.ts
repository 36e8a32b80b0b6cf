import { CodedError, ErrorCodes, isCertificateVerificationError, messageOf } from '#shared/errors';
import { isRefusedByProxy, networkRefusalBehind, PROXY_REFUSED } from '#shared/network';
import type { LaunchProvider } from '#shared/sidecar';
import type { ToldCode } from '#shared/texts';
import { record, stringOf, trimmed } from '#shared/values';

/** The facts of a failed model request, beside its code and message. */
export interface FailureDetails {
  retriable: boolean;
  /** The system's or the TLS client's name for a broken connection. */
  networkCode?: string;
  providerStatus?: number;
  /** How long the service asked to wait. */
  retryAfterMs?: number;
}

export class ModelFailure extends CodedError {
  constructor(
    override readonly errorCode: ToldCode,
    message: string,
    override readonly data: FailureDetails,
  ) {
    super(errorCode, message, data);
  }
}

/** How services say that a conversation is too long. */
const OVERFLOW = new RegExp(
  [
    'context(?:[_ ](?:length|size)| window)',
    'maximum (?:context|(?:model|prompt) length)',
    '(?:prompt|input) is too long',
    'too many (?:input )?tokens',
    "exceeds? (?:the )?(?:model's )?context",
    // Pictures, tools and replies have a maximum of their own.
    "(?<!\\b(?:images?|tools?|max_\\w*tokens)\\b.{0,40})exceeds? (?:the )?(?:model's )?maximum",
    'exceeded model token limit',
    'prompt exceeds max',
    'exceed max message tokens',
    'input tokens exceed',
    'range of input length',
    'reduce the length of the (?:messages|prompt|input)',
    '`inputs` tokens',
  ].join('|'),
  'i',
);
const SPENT =
  /insufficient[_ ](?:\w{1,40}[_ ])?(?:quota|balance|credits?)|exceeded your current quota|billing/i;
const MAX_MESSAGE_CHARS = 2_000;

/** The first code in the chain of causes: the outer ones only say that the request failed. */
function networkCodeOf(error: unknown): string | undefined {
  for (let at = record(error); at; at = record(at.cause)) {
    if (typeof at.code === 'string') return at.code;
  }
  return undefined;
}

type Headers = Pick<globalThis.Headers, 'get'>;

function retryAfterMs(headers: Headers | undefined, now: number): number | undefined {
  const exact = Number.parseFloat(headers?.get('retry-after-ms') ?? '');
  if (exact >= 0) return exact;
  const value = headers?.get('retry-after') ?? '';
  const seconds = Number(value);
  if (value && seconds >= 0) return seconds * 1000;
  const date = Date.parse(value);
  return Number.isNaN(date) ? undefined : Math.max(0, date - now);
}

type Secrets = Pick<LaunchProvider, 'apiKey' | 'headers'>;

/** Removes the secrets that went out with the request from a text. */
export function withoutSecrets(text: string, { apiKey, headers }: Secrets): string {
  let clean = text;
  for (const secret of [apiKey, ...Object.values(headers ?? {})]) {
    if (secret.length >= 6) clean = clean.replaceAll(secret, '[redacted]');
  }
  return clean;
}

/** Waiting does not help, but a shorter request does. */
function isTooLong(status: number | undefined, text: string): boolean {
  if (status === 413) return true;
  // Other words about tokens then tell how many there may be in a minute.
  if (status === 429) return /request too large/i.test(text);
  return OVERFLOW.test(text) && (status === undefined || (status >= 400 && status < 500));
}

function codeOfStatus(status: number | undefined, text: string): [ToldCode, boolean] {
  if (isTooLong(status, text)) return [ErrorCodes.CONTEXT_TOO_LARGE, false];
  // A limit that waiting does not lift: the user has to pay first.
  if (status === 402 || ((status === undefined || status < 500) && SPENT.test(text))) {
    return [ErrorCodes.PROVIDER_RATE_LIMITED, false];
  }
  if (status === 429 || /rate.?limit/i.test(text)) return [ErrorCodes.PROVIDER_RATE_LIMITED, true];
  if (status === 401 || status === 403) return [ErrorCodes.PROVIDER_UNAUTHORIZED, false];
  if (status === 404) return [ErrorCodes.MODEL_NOT_CONFIGURED, false];
  if (status === 408 || status === 504) return [ErrorCodes.TIMEOUT, true];
  // Redirects are not followed. Most come from a network that wants the user to sign in first.
  if (status && status >= 300 && status < 400) return [ErrorCodes.NETWORK_ERROR, true];
  // Within a stream there is no status, only a name.
  if (status === undefined) return [ErrorCodes.PROVIDER_ERROR, !/invalid_|not_found/.test(text)];
  const retriable = status >= 500 || status === 409 || status === 425;
  return [ErrorCodes.PROVIDER_ERROR, retriable];
}

/** An error as the client of the endpoint raises it when the service has answered with a refusal. */
interface Refusal {
  message: string;
  status?: number;
  headers?: Headers;
  code?: unknown;
  type?: unknown;
  /** The body of the answer. */
  error?: unknown;
  /** The service's own words, where the message has more than those. */
  apiMessage?: unknown;
}

/** A connection that broke has neither a status nor a body. */
function isRefusal(error: unknown): error is Refusal {
  const fields = record(error);
  return typeof fields?.status === 'number' || record(fields?.error) !== undefined;
}

/** Names whatever a request came to grief on; `started` says that the reply had begun. */
export function modelFailure(
  error: unknown,
  provider: Secrets,
  started: boolean,
  now = Date.now(),
): ModelFailure {
  if (error instanceof ModelFailure) return error;
  const fail = (code: ToldCode, message: string, details: FailureDetails) =>
    new ModelFailure(
      code,
      withoutSecrets(message, provider).slice(0, MAX_MESSAGE_CHARS) || code,
      details,
    );

  const refusal = networkRefusalBehind(error);
  if (refusal) {
    const retriable = refusal.reason === 'resolve-failed';
    return fail(refusal.errorCode, refusal.message, { retriable });
  }
  if (isRefusedByProxy(error)) {
    return fail(ErrorCodes.PROXY_UNAUTHORIZED, PROXY_REFUSED, { retriable: false });
  }
  if (isRefusal(error)) {
    const { status, headers, type } = error;
    // One of the clients leaves the service's own code where it came.
    const reason = error.code ?? record(record(error.error)?.error)?.code;
    // A service that has asked another one keeps here what that has said.
    const { raw } = record(record(error.error)?.metadata) ?? {};
    const own = trimmed(error.apiMessage) ?? error.message;
    const message = [own, trimmed(raw)].filter(Boolean).join(': ');
    const words = [message, reason, type].map((part) => stringOf(part)).filter(Boolean);
    const [code, retriable] = codeOfStatus(status, words.join());
    // A web page says nothing to the user, and neither does an empty answer.
    const mute = /<html|<!doctype|status code \(no body\)/i.test(message);
    return fail(
      code,
      mute ? `The service answered with status ${status}` : message.replace(/^\d{3} /, ''),
      { retriable, providerStatus: status, retryAfterMs: retryAfterMs(headers, now) },
    );
  }
  const networkCode = networkCodeOf(error);
  const cause = record(error)?.cause;
  const message = cause ? `${messageOf(error)} ${messageOf(cause)}` : messageOf(error);
  if (started) return fail(ErrorCodes.STREAM_FAILED, message, { retriable: true, networkCode });
  return fail(ErrorCodes.NETWORK_ERROR, message, {
    retriable: !isCertificateVerificationError(networkCode),
    networkCode,
  });
}
