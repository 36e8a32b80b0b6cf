import { setTimeout as wait } from 'node:timers/promises';
import { readBytes } from '#main/core';
import { stableCode } from '#shared/errors';
import { networkRefusalBehind } from '#shared/network';
import { record, recordsOf, withoutEnd } from '#shared/values';
import { MAX_IMAGE_BYTES, type Picture, pictureFailure, readPicture } from './picture.ts';
import { Progress } from './progress.ts';

/** The address and the model that make pictures. */
export interface ImageEndpoint {
  baseUrl: string;
  modelId: string;
  apiKey: string;
  /** The headers that the user has set for the provider. */
  headers?: Record<string, string>;
}

export interface PictureOrder {
  /** The service makes and charges what has the same name once, and knows it by that. */
  name: string;
  prompt: string;
  /** To be changed, or to go by. */
  images: readonly Picture[];
}

/** A computer that wakes, or changes its network, is back within some seconds. */
const PAUSES_MS = [1000, 3000, 10_000, 20_000];

const MAX_ANSWER_BYTES = Math.ceil((MAX_IMAGE_BYTES * 4) / 3) + 64 * 1024;
const BASE64 = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;
/** These answer with an address unless they are asked for the picture itself. */
const ANSWERS_WITH_ADDRESS = /^dall-e-[23]$/i;

/** The address for new pictures, for changes to some, or of an order by its name. */
function imageGenerationUrl(baseUrl: string, what: string): URL {
  const url = URL.canParse(baseUrl) ? new URL(baseUrl) : undefined;
  const isPlain = url && !url.username && !url.password && !url.search && !url.hash;
  if (!isPlain || !/^https?:$/.test(url.protocol)) throw pictureFailure('IMAGE_INVALID_ENDPOINT');
  url.pathname = `${withoutEnd(url.pathname, '/') || '/v1'}/images/${what}`;
  return url;
}

/** The service takes words as JSON, and pictures in a form. */
function bodyOf({ modelId }: ImageEndpoint, { prompt, images }: PictureOrder) {
  const fields = {
    model: modelId,
    prompt,
    n: 1,
    ...(ANSWERS_WITH_ADDRESS.test(modelId) && { response_format: 'b64_json' }),
  };
  if (images.length === 0) return JSON.stringify(fields);
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.set(name, String(value));
  const part = images.length === 1 ? 'image' : 'image[]';
  for (const [index, { bytes, mimeType, extension }] of images.entries()) {
    form.append(part, new Blob([bytes], { type: mimeType }), `input-${index}.${extension}`);
  }
  return form;
}

async function boundedBytes(response: Response, maxBytes: number): Promise<Buffer<ArrayBuffer>> {
  const { headers, body } = response;
  if (Number(headers.get('content-length')) > maxBytes) {
    await body?.cancel();
    throw pictureFailure('IMAGE_TOO_LARGE');
  }
  if (!body) throw pictureFailure('IMAGE_EMPTY_RESPONSE');
  return readBytes(response, maxBytes, () => pictureFailure('IMAGE_TOO_LARGE'));
}

/**
 * Fetches a picture from where the service has put it. `fetch` keeps to the network policy and to the
 * addresses that it has judged.
 */
async function downloadGeneratedImage(address: string, signal: AbortSignal, progress: Progress) {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw pictureFailure('IMAGE_INVALID_URL');
  }
  progress.reach('download_image');
  const response = await fetch(url, { signal, redirect: 'error' }).catch((error) => {
    throw networkRefusalBehind(error) ? pictureFailure('IMAGE_UNSAFE_URL', error) : error;
  });
  progress.reach('download_image', response.status);
  if (!response.ok) {
    await response.body?.cancel();
    throw pictureFailure('IMAGE_DOWNLOAD_FAILED');
  }
  return boundedBytes(response, MAX_IMAGE_BYTES);
}

/** The one picture in an answer, or the address where it lies. */
function readAnswer(text: string): { b64_json?: unknown; url?: unknown } {
  try {
    const { data } = record(JSON.parse(text)) ?? {};
    const [picture] = recordsOf(data);
    if (Array.isArray(data) && data.length === 1 && picture) return picture;
  } catch {
    // Refused below like any other answer without a picture.
  }
  throw pictureFailure('IMAGE_INVALID_RESPONSE');
}

/** Sends one request, and reads the picture that it is answered with. */
async function askFor(
  url: URL,
  request: RequestInit & { signal: AbortSignal },
  progress: Progress,
): Promise<Picture> {
  const { signal } = request;
  signal.throwIfAborted();
  progress.reach('request');
  const response = await fetch(url, { ...request, redirect: 'error' });
  progress.reach('read_response', response.status);
  if (!response.ok) {
    await response.body?.cancel();
    const isRefused = response.status === 401 || response.status === 403;
    throw pictureFailure(isRefused ? 'IMAGE_AUTH_FAILED' : `IMAGE_HTTP_${response.status}`);
  }
  const answer = await boundedBytes(response, MAX_ANSWER_BYTES);

  progress.reach('decode_response');
  const { b64_json: encoded, url: place } = readAnswer(answer.toString('utf8'));
  let bytes: Buffer<ArrayBuffer>;
  if (typeof encoded === 'string' && encoded && BASE64.test(encoded)) {
    bytes = Buffer.from(encoded, 'base64');
  } else if (typeof place === 'string') {
    bytes = await downloadGeneratedImage(place, signal, progress);
  } else {
    throw pictureFailure('IMAGE_INVALID_RESPONSE');
  }
  progress.reach('validate_image');
  return readPicture(bytes);
}

function headersFor({ headers, apiKey }: ImageEndpoint): Headers {
  const own = new Headers(headers);
  // A form names its type with the mark that stands between its parts.
  own.delete('content-type');
  own.set('authorization', `Bearer ${apiKey}`);
  return own;
}

/** Orders one picture. It is paid for, so it is sent once, whatever comes of it. */
export async function generateOneImage(
  endpoint: ImageEndpoint,
  order: PictureOrder,
  signal: AbortSignal,
  progress: Progress,
): Promise<Picture> {
  progress.reach('prepare_request');
  const url = imageGenerationUrl(
    endpoint.baseUrl,
    order.images.length > 0 ? 'edits' : 'generations',
  );
  const body = bodyOf(endpoint, order);
  const headers = headersFor(endpoint);
  if (typeof body === 'string') headers.set('content-type', 'application/json');
  headers.set('idempotency-key', order.name);
  return askFor(url, { method: 'POST', headers, body, signal }, progress);
}

/**
 * Whether the service has said of an order that no picture will come of it. One that refuses for
 * another reason, such as a balance that is used up, may have it all the same.
 */
export const hasNoPicture = (error: unknown) =>
  /^IMAGE_(?:HTTP_(?:400|404|405|410)|INVALID_CONTENT|TOO_LARGE)$/.test(stableCode(error) ?? '');

/**
 * Gets a picture whose order was not answered. Costs nothing, so it is tried again while the line is
 * down. Fails when the service knows of none.
 */
export async function fetchOrderedPicture(
  endpoint: ImageEndpoint,
  name: string,
  signal: AbortSignal,
  [pause, ...laterPauses] = PAUSES_MS,
): Promise<Picture> {
  const progress = new Progress(0);
  const request = { headers: headersFor(endpoint), signal };
  try {
    return await askFor(imageGenerationUrl(endpoint.baseUrl, name), request, progress);
  } catch (error) {
    const { generationHttpStatus: status = 503 } = progress.end('failed', error);
    if (status < 500 || pause === undefined) throw error;
  }
  await wait(pause, undefined, { signal });
  return fetchOrderedPicture(endpoint, name, signal, laterPauses);
}
