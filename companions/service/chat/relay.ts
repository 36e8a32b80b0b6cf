import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { messageOf } from '#shared/errors';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { type Exchange, ServiceError } from '../http.ts';

/** An OpenAI-compatible endpoint that answers in place of the scripted model. */
export interface RelaySettings {
  baseUrl: string;
  apiKey?: string;
  /** The model to ask there. */
  model: string;
  /** Whether it answers for every model of the service, not only for "relay". */
  everyModel: boolean;
}

/**
 * Reads "relay.json" of the data folder ({"baseUrl", "apiKey", "model", "everyModel"}); the
 * environment wins, value by value. Nothing is relayed without a base URL and a model.
 */
export async function readRelaySettings(
  folder: string,
  environment: NodeJS.ProcessEnv,
): Promise<RelaySettings | undefined> {
  const file = join(folder, 'relay.json');
  let stored: JsonRecord = {};
  try {
    stored = record(JSON.parse(await readFile(file, 'utf8'))) ?? {};
  } catch (error) {
    if (record(error)?.code !== 'ENOENT') console.error(`${file}: ${messageOf(error)}`);
  }
  const baseUrl = trimmed(environment.TESSARY_RELAY_BASE_URL) ?? trimmed(stored.baseUrl);
  const model = trimmed(environment.TESSARY_RELAY_MODEL) ?? trimmed(stored.model);
  if (!baseUrl || !model) {
    if (baseUrl || model) console.error(`${file}: "baseUrl" and "model" are both needed`);
    return undefined;
  }
  const every = trimmed(environment.TESSARY_RELAY_EVERY_MODEL);
  return {
    baseUrl: baseUrl.replace(/\/+$/, ''),
    apiKey: trimmed(environment.TESSARY_RELAY_API_KEY) ?? trimmed(stored.apiKey),
    model,
    everyModel: every ? every === '1' || every === 'true' : stored.everyModel === true,
  };
}

/**
 * Passes a request on and its answer back as it comes. Neither side learns the other's key: the
 * caller's stays here, and the endpoint's is taken out of anything that the endpoint says about it.
 */
export async function relay(
  { request, response, url, signal }: Exchange,
  body: JsonRecord,
  { baseUrl, apiKey, model }: RelaySettings,
): Promise<void> {
  let answer: Response;
  try {
    const version = request.headers['anthropic-version'];
    answer = await fetch(`${baseUrl}${url.pathname.replace(/^\/v1/, '')}`, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...(apiKey && { authorization: `Bearer ${apiKey}` }),
        ...(version && { 'anthropic-version': String(version), 'x-api-key': apiKey ?? '' }),
      },
      body: JSON.stringify({ ...body, model }),
      // The conversation and the key are for this address and no other.
      redirect: 'manual',
      signal,
    });
  } catch (error) {
    const reason = messageOf(record(error)?.cause ?? error);
    throw new ServiceError(502, `The endpoint behind the relay cannot be reached: ${reason}`);
  }
  if (answer.status === 401 || answer.status === 403) {
    await answer.body?.cancel();
    throw new ServiceError(502, 'The endpoint behind the relay refuses the key in its settings.');
  }
  if (answer.status >= 300 && answer.status < 400) {
    await answer.body?.cancel();
    throw new ServiceError(502, 'The endpoint behind the relay wants to be asked elsewhere.');
  }
  const headers = ['content-type', 'retry-after'].flatMap((name) => {
    const value = answer.headers.get(name);
    return value ? [[name, value] as const] : [];
  });
  response.writeHead(answer.status, Object.fromEntries(headers));
  if (!answer.ok) {
    const text = await answer.text();
    response.end(apiKey ? text.replaceAll(apiKey, '[key]') : text);
  } else if (answer.body) {
    await pipeline(Readable.fromWeb(answer.body), response, { signal });
  } else {
    response.end();
  }
}
