import { readText } from '#main/core';
import { APP_NAME, APP_VERSION } from '#shared/app';
import { THINKING_LEVELS } from '#shared/chat';
import { modelFailure } from '#shared/model-requests';
import { type ModelInfo, positiveTokenCount } from '#shared/models';
import { normalizeProviderHeaders } from '#shared/network';
import { record, trimmed, withoutEnd } from '#shared/values';
import { withoutUndefined } from './members.ts';

/** The address and the key for requests about models. */
export interface Endpoint {
  baseUrl: string;
  apiKey: string;
  apiStyle?: string;
  headers?: Record<string, string>;
}

const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
/** No service has more models, nor longer names for them, that somebody could choose from. */
const MAX_MODELS = 5000;
const MAX_ID_LENGTH = 256;
const MAX_NAME_LENGTH = 120;

/** Asks for the list of models. The key goes to this address and, by no redirect, to any other. */
export function requestModels(endpoint: Endpoint, timeoutMs: number): Promise<Response> {
  const { baseUrl, apiKey, apiStyle, headers } = endpoint;
  return fetch(`${withoutEnd(baseUrl, '/')}/models`, {
    redirect: 'manual',
    signal: AbortSignal.timeout(timeoutMs),
    headers: {
      accept: 'application/json',
      'user-agent': `${APP_NAME}/${APP_VERSION}`,
      ...normalizeProviderHeaders(headers),
      authorization: `Bearer ${apiKey}`,
      ...(apiStyle === 'anthropic_messages' && {
        'x-api-key': apiKey,
        'anthropic-version': '2023-06-01',
      }),
    },
  });
}

const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : undefined;

/** Characters that nobody sees, and that make others stand in another place. */
const UNSEEN = /[\p{Cc}\p{Cf}]/gu;

/** An entry of the list. Only the id is certain; services add what they like. */
function readModel(value: unknown): ModelInfo | undefined {
  const entry = record(value);
  const modelId = trimmed(entry?.id);
  if (!entry || !modelId || modelId.length > MAX_ID_LENGTH) return undefined;
  if (modelId.search(UNSEEN) >= 0) return undefined;
  const name = trimmed(entry.name) ?? trimmed(entry.display_name);
  const modalities = record(entry.modalities) ?? record(entry.architecture);
  const efforts = texts(entry.reasoning_efforts);
  return withoutUndefined({
    modelId,
    displayName: name?.replaceAll(UNSEEN, '').slice(0, MAX_NAME_LENGTH),
    contextWindow: positiveTokenCount(entry.context_length ?? entry.context_window),
    maxTokens: positiveTokenCount(entry.max_output_tokens),
    modalities: modalities && {
      input: texts(modalities.input ?? modalities.input_modalities),
      output: texts(modalities.output ?? modalities.output_modalities),
    },
    reasoning: efforts && efforts.length > 0,
    supportedThinkingLevels: efforts && THINKING_LEVELS.filter((level) => efforts.includes(level)),
  });
}

/** The models that an endpoint offers. Fails with a `ModelFailure`. */
export async function discoverModels(endpoint: Endpoint, timeoutMs: number): Promise<ModelInfo[]> {
  try {
    const response = await requestModels(endpoint, timeoutMs);
    const answer = record(parse(await readText(response, MAX_ANSWER_BYTES)));
    if (!response.ok) {
      const message = trimmed(record(answer?.error)?.message) ?? `HTTP ${response.status}`;
      throw { status: response.status, headers: response.headers, message };
    }
    const list = answer?.data ?? answer?.models;
    if (!Array.isArray(list)) throw new Error('The endpoint did not answer with models');
    return list.flatMap((entry) => readModel(entry) ?? []).slice(0, MAX_MODELS);
  } catch (error) {
    throw modelFailure(error, endpoint, false);
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
