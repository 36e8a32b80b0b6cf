/*
 * Lists the models of the service in the shape of an OpenAI model list, with extra fields for
 * limits, reasoning and kinds of input. The fixed table is translated once, when the routes are
 * made, and each request gets that same list.
 */
import { type Route, sendJson } from './http.ts';

/** A model of the service, with what a client may want to know before it picks one. */
export interface ServiceModel {
  id: string;
  name: string;
  contextLength: number;
  maxOutputTokens: number;
  /** Values of `reasoning_effort`; none for a model that does not reason. */
  reasoningEfforts: string[];
  /**
   * Whether it takes pictures as input; this becomes "image" among the input modalities.
   */
  images: boolean;
}

/** The model whose place a configured endpoint takes. */
export const RELAY_MODEL_ID = 'relay';

/**
 * The order here is the order in which clients see them.
 */
export const SCRIPTED_MODELS: readonly ServiceModel[] = [
  {
    id: 'gpt-6-luna',
    name: 'Luna',
    contextLength: 272_000,
    maxOutputTokens: 64_000,
    reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    images: true,
  },
  {
    id: 'gpt-6-sol',
    name: 'Sol',
    contextLength: 272_000,
    maxOutputTokens: 128_000,
    reasoningEfforts: ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'],
    images: true,
  },
  {
    id: 'deepseek-v4.1-flash',
    name: 'Flash',
    contextLength: 1_000_000,
    maxOutputTokens: 32_000,
    reasoningEfforts: ['none', 'low', 'high', 'max'],
    images: false,
  },
  {
    id: 'tessary-mini',
    name: 'Mini',
    contextLength: 272_000,
    maxOutputTokens: 8_000,
    reasoningEfforts: [],
    images: false,
  },
];

/**
 * Has only the basic fields, without the limits and modalities that entryOf adds, so a client must
 * cope with their absence.
 */
const RELAY_ENTRY = { id: RELAY_MODEL_ID, object: 'model', created: 0, owned_by: 'relay' };

const entryOf = (model: ServiceModel) => ({
  id: model.id,
  object: 'model',
  created: 0,
  owned_by: 'tessary',
  name: model.name,
  context_length: model.contextLength,
  max_output_tokens: model.maxOutputTokens,
  reasoning_efforts: model.reasoningEfforts,
  modalities: { input: model.images ? ['text', 'image'] : ['text'], output: ['text'] },
});

export function modelRoutes({ relayed }: { relayed: boolean }): Route[] {
  // The relay comes last, and only if the caller says that there is one.
  const data = [...SCRIPTED_MODELS.map(entryOf), ...(relayed ? [RELAY_ENTRY] : [])];
  return [
    {
      method: 'GET',
      path: /^\/v1\/models$/,
      handle: ({ response }) => sendJson(response, 200, { object: 'list', data }),
    },
  ];
}
