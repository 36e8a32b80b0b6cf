/*
 * Answers chat requests over POST in three formats, from a scripted model or through a relay. A
 * request body goes either straight to the relay or through its format's reader, which turns it
 * into a common request. The checks on that request run before the format begins its writer, so a
 * refusal is thrown while the answer is still unstarted. The parts of the answer are then paced,
 * counted by a meter and handed to the writer one by one.
 */
import { type Route, readJson, ServiceError, sendJson } from '../http.ts';
import { RELAY_MODEL_ID, SCRIPTED_MODELS, type ServiceModel } from '../models.ts';
import { createScriptedModel, type Part } from '../script/index.ts';
import { sendEvents } from './events.ts';
import type { AnswerWriter, ChatFormat } from './format.ts';
import { chatCompletions } from './formats/chat-completions.ts';
import { messages } from './formats/messages.ts';
import { responses } from './formats/responses.ts';
import { checkHabits } from './habits.ts';
import { createMeter, type Meter } from './meter.ts';
import { paced } from './pace.ts';
import { type RelaySettings, relay } from './relay.ts';
import { type ChatRequest, wrong } from './request.ts';

export interface ChatOptions {
  /** How fast the scripted model writes: 1 is natural, 0 leaves its pauses out. */
  speed: number;
  relaySettings?: RelaySettings;
  /** What the models refuse as only some services do; with "bodies", their refusals look odd. */
  habits: ReadonlySet<string>;
}

/** Whether the model thinks before it answers. Fails when it cannot do so as hard as it is told. */
function reasons(
  { reasoningEfforts }: ServiceModel,
  { effort }: ChatRequest,
  member: string,
): boolean {
  // No effort means no thinking, and 'none' is accepted even from a model that lists no efforts.
  // With a list that lacks 'none', asking for 'none' is refused like any other unlisted value.
  if (!effort || (effort === 'none' && reasoningEfforts.length === 0)) return false;
  if (!reasoningEfforts.includes(effort)) {
    throw wrong(member, `Unsupported value: '${member}' does not support '${effort}' here.`);
  }
  return effort !== 'none';
}

/** False for an answer that breaks off. */
async function write(
  writer: AnswerWriter,
  meter: Meter,
  parts: AsyncIterable<Part>,
): Promise<boolean> {
  let last: Part['type'] | undefined;
  for await (const part of parts) {
    // Returns before the part is counted or written, and without the closing pause.
    if (part.type === 'break') return false;
    meter.add(part);
    // Pauses fall where the type changes, the first part included. Ten text pieces in a row get
    // one pause before them, and two calls in a row get none between them.
    if (last !== part.type) await writer.pause?.();
    last = part.type;
    if (part.type === 'text') await writer.say(part.text);
    else if (part.type === 'reasoning') await writer.think(part.text);
    else if (part.type === 'call') await writer.call(part.name, part.arguments);
    else if (part.type === 'search') await writer.search?.(part);
  }
  await writer.pause?.();
  return true;
}

/** The route with refusals in the form that some services have for them. */
const refusingOddly = (route: Route): Route => ({
  ...route,
  async handle(exchange) {
    try {
      await route.handle(exchange);
    } catch (error) {
      const { response } = exchange;
      // Once headers are out the status can't change, so the error goes on to the server's own
      // handler. Otherwise status and message are kept, while code, param and retry time are
      // dropped.
      if (!(error instanceof ServiceError) || response.headersSent) throw error;
      sendJson(response, error.status, { detail: error.message });
    }
  },
});

export function chatRoutes({ speed, relaySettings, habits }: ChatOptions): Route[] {
  const answer = createScriptedModel();
  const routeOf = <Request extends ChatRequest>(format: ChatFormat<Request>): Route => ({
    method: 'POST',
    path: format.path,
    async handle(exchange) {
      const body = await readJson(exchange.request);
      // The relay comes before the model lookup, so it can take model names that the scripted list
      // lacks, and the checks below don't apply to it.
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
      const request = format.read(body, exchange.request.headers);
      checkHabits(habits, request, format.path === chatCompletions.path);
      if (!model.images && request.messages.some(({ images }) => images > 0)) {
        throw wrong('messages', `The model '${model.id}' does not take pictures.`);
      }
      const parts = answer(request, reasons(model, request, format.effort));
      const { response, signal } = exchange;
      const meter = createMeter(request);
      // Without streaming the writer's events go nowhere, and what end() returns becomes the body.
      const send = request.stream ? sendEvents(exchange) : async () => {};
      const writer = await format.begin(request, meter, send);
      const isWhole = await write(writer, meter, paced(parts, speed, signal));
      if (!isWhole) {
        response.destroy();
        return;
      }
      const whole = await writer.end();
      if (request.stream) response.end();
      else sendJson(response, 200, whole);
    },
  });
  const routes = [routeOf(chatCompletions), routeOf(responses), routeOf(messages)];
  return habits.has('bodies') ? routes.map(refusingOddly) : routes;
}
