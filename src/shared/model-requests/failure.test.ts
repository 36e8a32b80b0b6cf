/*
 * Checks how errors of the two client libraries become a failure with a code, a message and
 * details. Small builders make real error objects of those libraries, so that the fields which
 * modelFailure reads are filled as the libraries fill them. Tables then run through codes and
 * details, through wordings that do or do not mean too long a conversation, and a last test looks
 * at the message itself. Nothing is sent over a network.
 */
import { APIError as MessagesError } from '@anthropic-ai/sdk';
import { APIConnectionError, APIError } from 'openai';
import { expect, it } from 'vitest';
import { PublicNetworkPolicyError } from '#shared/network';
import type { LaunchProvider } from '#shared/sidecar';
import { modelFailure } from './failure.ts';

/**
 * Only the members that withoutSecrets reads. Both values have at least the six characters from
 * which on it replaces a secret.
 */
const provider = { apiKey: 'sk-secret', headers: { 'x-team': 'team-secret' } } as unknown;

/**
 * Without a status this stands for an error that arrives within a stream. The body still makes it
 * a refusal and not a broken connection.
 */
const refused = (status: number | undefined, error: object, headers: Record<string, string> = {}) =>
  new APIError(status, error, undefined, new Headers(headers));
/**
 * This body is nested once more, so the service's code lies at error.error.code of the raised
 * error, where modelFailure looks when the error has no code itself.
 */
const refusedMessages = (status: number, error: object) =>
  MessagesError.generate(status, { type: 'error', error }, undefined, new Headers());
/**
 * The code sits two causes deep, as fetch in Node.js nests it, so networkCodeOf has to walk the
 * whole chain to find it.
 */
const broken = (code: string) =>
  new APIConnectionError({
    cause: new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) }),
  });

// Details are compared in part: a row with {} checks only the code. Several rows hold the order of
// the checks: 413 wins over a code that names a rate limit, and "Too many tokens a minute" would
// match the overflow words if 429 were not handled before them.
it.each([
  [refused(400, { code: 'context_length_exceeded' }), 'CONTEXT_TOO_LARGE', { retriable: false }],
  [refused(400, { message: 'The prompt is too long' }), 'CONTEXT_TOO_LARGE', {}],
  [
    refused(400, {
      message: 'Provider failed',
      metadata: { raw: '{"error":"Prompt exceeds max"}' },
    }),
    'CONTEXT_TOO_LARGE',
    {},
  ],
  [refused(500, { message: 'Lost the context window' }), 'PROVIDER_ERROR', { retriable: true }],
  [refused(413, {}), 'CONTEXT_TOO_LARGE', {}],
  [refused(413, { code: 'rate_limit_exceeded' }), 'CONTEXT_TOO_LARGE', {}],
  [refused(429, { message: 'Request too large for m: Limit 30000' }), 'CONTEXT_TOO_LARGE', {}],
  [refused(429, { message: 'Too many tokens a minute' }), 'PROVIDER_RATE_LIMITED', {}],
  [refused(429, {}, { 'retry-after': '7' }), 'PROVIDER_RATE_LIMITED', { retryAfterMs: 7000 }],
  [refused(429, {}, { 'retry-after-ms': '70' }), 'PROVIDER_RATE_LIMITED', { retryAfterMs: 70 }],
  [
    refused(503, {}, { 'retry-after': 'Thu, 01 Jan 1970 00:00:09 GMT' }),
    'PROVIDER_ERROR',
    { retryAfterMs: 8000 },
  ],
  [refused(undefined, { type: 'rate_limit_error' }), 'PROVIDER_RATE_LIMITED', { retriable: true }],
  [refused(504, {}), 'TIMEOUT', { retriable: true }],
  [
    refused(undefined, { code: 'insufficient_quota' }),
    'PROVIDER_RATE_LIMITED',
    { retriable: false },
  ],
  [refused(402, { message: 'Please pay' }), 'PROVIDER_RATE_LIMITED', { retriable: false }],
  [refused(403, { code: 'insufficient_user_quota' }), 'PROVIDER_RATE_LIMITED', {}],
  [
    refusedMessages(403, { type: 'new_api_error', code: 'insufficient_user_quota' }),
    'PROVIDER_RATE_LIMITED',
    {},
  ],
  [refused(undefined, { code: 'server_error' }), 'PROVIDER_ERROR', { retriable: true }],
  [refused(undefined, { code: 'invalid_prompt' }), 'PROVIDER_ERROR', { retriable: false }],
  [broken('ECONNRESET'), 'NETWORK_ERROR', { retriable: true, networkCode: 'ECONNRESET' }],
  [
    new APIConnectionError({ cause: new PublicNetworkPolicyError('no') }),
    'NETWORK_POLICY_BLOCKED',
    { retriable: false },
  ],
  [refused(407, {}), 'PROXY_UNAUTHORIZED', { retriable: false }],
  [broken('UND_ERR_SOCKS5_AUTH_FAILED'), 'PROXY_UNAUTHORIZED', { retriable: false }],
  [broken('CERT_HAS_EXPIRED'), 'NETWORK_ERROR', { retriable: false }],
])('%s is %s %j', (error, errorCode, data) => {
  // The fixed clock of 1000 ms makes the row with a date exact: nine seconds after the epoch is
  // 9000, less 1000 leaves 8000.
  const failure = modelFailure(error, provider as LaunchProvider, false, 1000);
  expect(failure).toMatchObject({ errorCode, data });
});

it.each([
  'request (41200 tokens) exceeds the available context size (32768 tokens), try increasing it',
  'The decoder prompt (length 40000) is longer than the maximum model length of 32768.',
  "This model's maximum prompt length is 131072 but the request contains 140000 tokens.",
  'Please reduce the length of the messages or completion.',
  'Your request exceeded model token limit: 262144',
  'Prompt exceeds max length',
  'Range of input length should be [1, 129024]',
  'Input tokens exceed the configured limit of 272000 tokens.',
  'Total tokens of image and text exceed max message tokens',
  '`inputs` tokens + `max_new_tokens` must be <= 8193. Given: 9000 `inputs` tokens',
])('knows that a conversation is too long: %s', (message) => {
  // The text stays the same and only the status changes, so a different code can come from nothing
  // but the status.
  const codeAt = (status?: number) =>
    modelFailure(refused(status, { message }), provider as LaunchProvider, false).errorCode;
  expect([400, 422, undefined].map(codeAt)).toEqual(Array(3).fill('CONTEXT_TOO_LARGE'));
  // How much somebody may ask in a minute is another matter.
  expect(codeAt(429)).toBe('PROVIDER_RATE_LIMITED');
});

// Here a limit of the reply, a picture or a tool is exceeded, and a shorter conversation would not
// help. In "Image size exceeds the maximum", the lookbehind of the overflow pattern finds "Image"
// within 40 characters before "exceeds" and so rejects the match.
it.each([
  '`max_tokens` must be at most `32768`, which is less than the `context_window` for this model',
  'max_tokens (65536) exceeds the maximum allowed value of 32768',
  'Image size exceeds the maximum of 36000000 pixels',
  'The description of a tool exceeds the maximum length',
])('does not take it for too long a conversation: %s', (message) => {
  const failure = modelFailure(refused(400, { message }), provider as LaunchProvider, false);
  expect(failure.errorCode).toBe('PROVIDER_ERROR');
});

it('keeps the secrets of the request and whole web pages out of its message', () => {
  const message = (text: string) =>
    modelFailure(refused(502, { message: text }), provider as LaunchProvider, false).message;
  // The client puts the status before the text; the expected message also shows that "502 " is cut
  // off.
  expect(message('Bad sk-secret of team-secret')).toBe('Bad [redacted] of [redacted]');
  expect(message('<html><body>Bad gateway')).toBe('The service answered with status 502');
});
