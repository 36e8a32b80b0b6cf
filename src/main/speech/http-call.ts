/*
 * Turns the description of a speech request, made by a builtin protocol or by a plugin, into one
 * HTTP exchange, and the answer into text or audio. executeSpeechHttp checks the address, builds
 * headers and body and sends them; a failed status goes to failureOf, a good one to parseBody.
 * Members of a call are read through helpers that check their types at run time, since a plugin
 * may have filled them in.
 */
import type { SpeechHttpCall } from '#main/contributions';
import { readBytes, readText } from '#main/core';
import { CodedError, messageOf } from '#shared/errors';
import { record, stringOf, trimmed } from '#shared/values';
import { mimeFor, UNKNOWN_TYPE } from './audio-types.ts';
import { invalid, wrongAnswer } from './failures.ts';
import type { SpeechAudio, SpeechEndpoint, SpeechJob, SpeechResult } from './jobs.ts';

/**
 * Five and a half minutes, from sending the request to the end of reading the answer, since the
 * signal also governs the body.
 */
const TIMEOUT_MS = 330_000;
/** Hours of speech in a usual form. */
const MAX_ANSWER_BYTES = 256 * 1024 * 1024;
/**
 * Characters of a provider's error text that are kept for the message.
 */
const MAX_MESSAGE = 300;
const CHAT_AUDIO_PATH = 'choices.0.message.audio.data';

/** An address has to be the provider's, since it gets the key and the recording. */
function assertSameOrigin(baseUrl: string, url: string): void {
  if (!URL.canParse(baseUrl) || !URL.canParse(url)) throw invalid('speech request URL is invalid');
  const [base, wanted] = [new URL(baseUrl), new URL(url)];
  // Compared after parsing, so letter case and a written-out default port make no difference,
  // while another scheme or port does.
  if (base.protocol !== wanted.protocol || base.host !== wanted.host) {
    throw invalid('speech request URL must stay on the provider origin');
  }
}

/** A path below the provider's address, whether it begins with a slash or not, or a whole address. */
export function joinProviderUrl(baseUrl: string, path: string): string {
  const isWhole = /^https?:\/\//i.test(path);
  // The base must end in a slash and the path must not begin with one, or resolving would drop
  // part of the base: /v1 with /listen has to give /v1/listen, not /listen.
  const base = `${baseUrl.replace(/\/$/, '')}/`;
  const relative = path.replace(/^\//, '');
  if (!isWhole && !URL.canParse(relative, base)) throw invalid('speech request URL is invalid');
  const url = isWhole ? path : new URL(relative, base).href;
  assertSameOrigin(baseUrl, url);
  return url;
}

/** The value at a path such as "choices.0.text". */
function readPath(value: unknown, path: string): unknown {
  let current = value;
  // Empty steps are dropped, so "a..b" reads like "a.b". In a list a step must be all digits; in
  // an object only its own members count, so a step such as "constructor" finds nothing inherited.
  for (const step of path.split('.').filter(Boolean)) {
    if (Array.isArray(current)) current = /^\d+$/.test(step) ? current[Number(step)] : undefined;
    else {
      const fields = record(current);
      current = fields && Object.hasOwn(fields, step) ? fields[step] : undefined;
    }
  }
  return current;
}

/** Members of a plugin's object that are texts. */
const textsOf = (value: unknown): [string, string][] =>
  Object.entries(record(value) ?? {}).map(([name, text]) => [name, stringOf(text)]);

/**
 * Since set replaces an earlier entry, the file, which comes last, wins over a text field of the
 * same name. Without a fileField the form goes out without the recording.
 */
function formOf(body: Record<string, unknown>, audio: SpeechAudio | undefined): FormData {
  const form = new FormData();
  for (const [name, text] of textsOf(body.fields)) form.set(name, text);
  const fileField = trimmed(body.fileField);
  if (!fileField) return form;
  if (!audio) throw invalid('speech audio file is required');
  const file = new Blob([audio.bytes], { type: audio.mimeType || UNKNOWN_TYPE });
  form.set(fileField, file, audio.filename || 'audio.wav');
  return form;
}

/** The body of a request, with its type unless the call names another. */
function bodyOf(
  given: unknown,
  audio: SpeechAudio | undefined,
): { content?: RequestInit['body']; type?: string } {
  const body = record(given);
  switch (body?.type) {
    case 'json':
      return { content: JSON.stringify(body.value ?? {}), type: 'application/json' };
    case 'raw': {
      const { bytes } = body;
      const content = bytes instanceof Uint8Array ? new Uint8Array(bytes) : stringOf(bytes);
      return { content, type: trimmed(body.mimeType) ?? UNKNOWN_TYPE };
    }
    case 'multipart':
      // No type is given, because fetch writes the multipart type itself, with the boundary that
      // it has chosen.
      return { content: formOf(body, audio) };
    default:
      return {};
  }
}

async function parseBody(
  response: Response,
  call: SpeechHttpCall,
  format: string | undefined,
): Promise<SpeechResult> {
  // Parameters are cut off: "audio/mpeg; x" becomes "audio/mpeg".
  const [type = ''] = (response.headers.get('content-type') ?? '').split(';');
  if (call.parse === 'bytes') {
    const bytes = await readBytes(response, MAX_ANSWER_BYTES);
    return { kind: 'audio', mimeType: type.trim() || UNKNOWN_TYPE, bytes };
  }
  const answer: unknown = JSON.parse(await readText(response, MAX_ANSWER_BYTES));
  const path = trimmed(call.jsonPath);
  if (call.parse === 'openai-chat-audio') {
    const data = trimmed(readPath(answer, path ?? CHAT_AUDIO_PATH));
    if (!data) throw wrongAnswer('speech response had no audio');
    // The answer does not say what it holds.
    const mimeType = mimeFor(format) ?? 'audio/wav';
    return { kind: 'audio', mimeType, bytes: Buffer.from(data, 'base64') };
  }
  if (call.parse === 'json-path') {
    if (!path) throw invalid('speech jsonPath is required');
    const text = trimmed(readPath(answer, path));
    if (!text) throw wrongAnswer('speech response path was empty');
    return { kind: 'text', text };
  }
  const { text, transcript } = record(answer) ?? {};
  // The transcript counts only when text is not a string. A blank text is therefore a failure even
  // if a transcript stands beside it.
  const said = trimmed(typeof text === 'string' ? text : transcript);
  if (!said) throw wrongAnswer('speech response had no text');
  return { kind: 'text', text: said };
}

async function failureOf(response: Response): Promise<CodedError> {
  const summary = `speech provider returned ${response.status}`;
  if (response.status === 401 || response.status === 403) {
    // The body is not needed, and cancelling it frees the connection.
    await response.body?.cancel();
    return new CodedError('PROVIDER_UNAUTHORIZED', summary);
  }
  // A body that cannot be read counts as empty, so the summary with the status becomes the
  // message.
  const text = await readText(response, MAX_ANSWER_BYTES).catch(() => '');
  return wrongAnswer(text.slice(0, MAX_MESSAGE) || summary);
}

/**
 * Sends what a protocol has described, with the provider's key and to the provider alone. It may
 * cost, so it is sent once.
 */
export async function executeSpeechHttp(
  call: SpeechHttpCall,
  endpoint: SpeechEndpoint,
  { audio, binding }: SpeechJob,
): Promise<SpeechResult> {
  // A plugin's call brings an address that has not been through joinProviderUrl.
  assertSameOrigin(endpoint.baseUrl, call.url);
  const headers = new Headers(textsOf(call.headers));
  // Headers ignore letter case, so this removes any spelling of the name. It happens even without
  // a key, so a plugin cannot supply an authorization of its own.
  headers.delete('authorization');
  if (endpoint.apiKey) headers.set('authorization', `Bearer ${endpoint.apiKey}`);
  const { content, type } = bodyOf(call.body, audio);
  if (type && !headers.has('content-type')) headers.set('content-type', type);
  const response = await fetch(call.url, {
    method: trimmed(call.method) ?? 'POST',
    headers,
    ...(content !== undefined && { body: content }),
    // Another address would get the recording.
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch((error) => {
    throw new CodedError('NETWORK_ERROR', messageOf(error) || 'speech request failed');
  });
  if (!response.ok) throw await failureOf(response);
  return parseBody(response, call, binding.format);
}
