import { type Route, readJson, ServiceError } from '../http.ts';
import { RELAY_MODEL_ID, SCRIPTED_MODELS } from '../models.ts';
import { createScriptedModel } from '../script/index.ts';
import { paced } from './pace.ts';
import { type RelaySettings, relay } from './relay.ts';
import { readChatRequest } from './request.ts';
import { sendStream, sendWhole } from './stream.ts';

export interface ChatOptions {
  /** How fast the scripted model writes: 1 is natural, 0 leaves its pauses out. */
  speed: number;
  relaySettings?: RelaySettings;
}

export function chatRoutes({ speed, relaySettings }: ChatOptions): Route[] {
  const answer = createScriptedModel();
  return [
    {
      method: 'POST',
      path: /^\/v1\/chat\/completions$/,
      async handle(exchange) {
        const body = await readJson(exchange.request);
        if (relaySettings && (relaySettings.everyModel || body.model === RELAY_MODEL_ID)) {
          return relay(exchange, body, relaySettings);
        }
        const model = SCRIPTED_MODELS.find(({ id }) => id === body.model);
        if (!model) {
          throw new ServiceError(404, `There is no model '${body.model}'.`, {
            code: 'model_not_found',
            param: 'model',
          });
        }
        const request = readChatRequest(body);
        if (!model.images && request.messages.some(({ images }) => images > 0)) {
          throw new ServiceError(400, `The model '${model.id}' does not take pictures.`, {
            param: 'messages',
          });
        }
        const { effort = 'none' } = request;
        const reasons = effort !== 'none' && model.reasoningEfforts.includes(effort);
        const parts = paced(answer(request, reasons), speed, exchange.signal);
        return request.stream
          ? sendStream(exchange, request, parts)
          : sendWhole(exchange, request, parts);
      },
    },
  ];
}
