import { THINKING_LEVELS } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import type { LaunchProvider } from '#shared/sidecar';
import { cutText, type JsonRecord, record, recordsOf, textOf } from '#shared/values';
import type { ModelFailure } from './failure.ts';
import { formatOf, type RequestFormat } from './question.ts';

/** Changes a request so that its model takes it. */
type Adjustment = (body: JsonRecord) => void;

/**
 * One kind of refusal. Answers how the request and all later ones do without what was refused;
 * nothing when the refusal is about something else, or the request had nothing of it.
 */
type Concession = (refusal: string, body: JsonRecord) => Adjustment | undefined;

/** Some services only say that a request is bad. What is sent for comfort alone then goes first. */
const SAYS_NOTHING =
  /^(?:the service answered with status \d+|bad request|invalid request|unprocessable entity)\W*$/i;

const without =
  (member: string, refusal = new RegExp(member)): Concession =>
  (text, body) =>
    refusal.test(text) && member in body ? (later) => void delete later[member] : undefined;

/** The least that counts as a length in the words of a refusal. */
const SHORTEST_REPLY = 1_024;

/** A length that is too large becomes the one that the refusal names as possible. */
const shorter =
  (member: string, otherwise: Concession): Concession =>
  (text, body) => {
    const asked = Number(body[member]);
    if (!text.includes(member) || !asked) return undefined;
    const named = (text.match(/\b\d[\d,]*\b/g) ?? []).map((part) => Number(part.replace(/,/g, '')));
    const most = Math.max(0, ...named.filter((length) => length < asked));
    if (most < SHORTEST_REPLY) return otherwise(text, body);
    return (later) => {
      if (Number(later[member]) > most) later[member] = most;
    };
  };

const EFFORTS: readonly string[] = THINKING_LEVELS.filter((level) => level !== 'off');
const MIDDLE = EFFORTS.indexOf('medium');

/**
 * A level of thinking that the model does not know gives way to the nearest that the refusal names,
 * or else to the next one towards the middle. A refusal of the whole member names no level.
 */
const milder =
  (holderOf: (body: JsonRecord) => JsonRecord | undefined, member: string): Concession =>
  (text, body) => {
    const refused = holderOf(body)?.[member];
    const place = EFFORTS.indexOf(String(refused));
    const named = EFFORTS.filter((level) => new RegExp(`['"\`]${level}['"\`]`).test(text));
    if (named.length === 0 || place < 0) return undefined;
    const known = named.filter((level) => level !== refused);
    const steps = (level: string) => Math.abs(EFFORTS.indexOf(level) - place);
    const next =
      known.toSorted((left, right) => steps(left) - steps(right))[0] ??
      EFFORTS[place + Math.sign(MIDDLE - place)];
    if (next === refused) return undefined;
    return (later) => {
      const holder = holderOf(later);
      if (holder && holder[member] === refused) holder[member] = next;
    };
  };

/** A limit that every model can reach. */
const MODEST_LENGTH = 8_192;

const modest: Concession = (_, { max_tokens }) =>
  Number(max_tokens) > MODEST_LENGTH
    ? (later) => {
        later.max_tokens = Math.min(Number(later.max_tokens), MODEST_LENGTH);
      }
    : undefined;

const THINKING_TOKENS: Record<string, number> = { minimal: 1_024, low: 2_048, medium: 8_192 };
const MAX_THINKING_TOKENS = 24_000;

/** Older models think as many tokens as they are told to, instead of as hard. */
function thinkByTokens(body: JsonRecord): void {
  const { effort } = record(body.output_config) ?? {};
  delete body.output_config;
  if (record(body.thinking)?.type !== 'adaptive') return;
  const room = Math.floor(Number(body.max_tokens) / 2);
  const budget = Math.min(THINKING_TOKENS[String(effort)] ?? MAX_THINKING_TOKENS, room);
  const isPossible = budget >= 1_024 && !goesOnWithoutThoughts(body);
  body.thinking = isPossible ? { type: 'enabled', budget_tokens: budget } : { type: 'disabled' };
}

/** Whether a turn goes on that began without thoughts: models can't begin to think within one. */
function goesOnWithoutThoughts({ messages }: JsonRecord): boolean {
  const turns = Array.isArray(messages) ? messages : [];
  const [reply, results] = turns.slice(-2).map(({ content }) => content[0]?.type);
  return results === 'tool_result' && !/thinking$/.test(reply);
}

const EAGER = 'eager_input_streaming';

const withoutEagerInput: Concession = (text, { tools }) => {
  const isAbout = text.includes(EAGER) || SAYS_NOTHING.test(text);
  if (!isAbout || !recordsOf(tools).some((tool) => EAGER in tool)) return undefined;
  return (later) => {
    for (const tool of recordsOf(later.tools)) delete tool[EAGER];
  };
};

/** Says how long the description of a tool may be. */
export const ABOUT_DESCRIPTIONS =
  /\btools[.[]\d+\]?\.(?:\w+\.)?description\b.*?(?:long|most|max)\D*(\d+)/i;

/** The tools with their descriptions, which stand in another place in each format. */
const describedIn = (tools: unknown) =>
  recordsOf(tools).map((tool) => record(tool.function) ?? tool);

const withShorterDescriptions: Concession = (text, { tools }) => {
  const most = Number(ABOUT_DESCRIPTIONS.exec(text)?.[1]);
  if (!describedIn(tools).some(({ description }) => textOf(description).length > most)) {
    return undefined;
  }
  return (later) => {
    for (const tool of describedIn(later.tools)) {
      if (tool.description) tool.description = cutText(textOf(tool.description), most);
    }
  };
};

const withoutCacheKey = without(
  'prompt_cache_key',
  new RegExp(`prompt_cache_key|${SAYS_NOTHING.source}`, 'i'),
);

/** The user speaks right after the result of a call: pictures of tools are shown like that. */
const cutsIn = ({ role }: JsonRecord, index: number, messages: JsonRecord[]) =>
  role === 'user' && messages[index - 1]?.role === 'tool';

const withWordBetween: Concession = (text, { messages }) =>
  /role '?user'? after role '?tool/i.test(text) && recordsOf(messages).some(cutsIn)
    ? (later) => {
        later.messages = recordsOf(later.messages).flatMap((message, index, all) =>
          cutsIn(message, index, all)
            ? [{ role: 'assistant', content: 'I have the results.' }, message]
            : message,
        );
      }
    : undefined;

/** What a model takes in place of its own signature, where another one has made the call. */
const UNSIGNED = { google: { thought_signature: 'skip_thought_signature_validator' } };

/** The first call of each reply that lacks what some models want to see again. */
const unsignedIn = (messages: unknown) =>
  recordsOf(messages)
    .flatMap(({ tool_calls }) => recordsOf(tool_calls).slice(0, 1))
    .filter(({ extra_content }) => !extra_content);

const withSignatures: Concession = (text, { messages }) =>
  /missing a .?thought_signature/.test(text) && unsignedIn(messages).length > 0
    ? (later) => {
        for (const call of unsignedIn(later.messages)) call.extra_content = UNSIGNED;
      }
    : undefined;

const CONCESSIONS: Record<RequestFormat, Concession[]> = {
  chat_completions: [
    withShorterDescriptions,
    withoutCacheKey,
    withWordBetween,
    withSignatures,
    (text, body) =>
      /max_completion_tokens/.test(text) && 'max_tokens' in body
        ? (later) => {
            if (later.max_tokens) later.max_completion_tokens = later.max_tokens;
            delete later.max_tokens;
          }
        : undefined,
    shorter('max_completion_tokens', without('max_completion_tokens')),
    shorter('max_tokens', without('max_tokens')),
    milder((body) => body, 'reasoning_effort'),
    without('reasoning_effort'),
    without('stream_options'),
  ],
  responses: [
    withShorterDescriptions,
    withoutCacheKey,
    (text, { reasoning }) =>
      /reasoning\.summary|reasoning summar/i.test(text) && record(reasoning)?.summary
        ? (later) => void delete record(later.reasoning)?.summary
        : undefined,
    without('include', /\binclude\b|encrypted content is not supported/i),
    milder((body) => record(body.reasoning), 'effort'),
    without('reasoning', /\b(?:parameter|value|argument)\W+reasoning/i),
    shorter('max_output_tokens', without('max_output_tokens')),
  ],
  anthropic_messages: [
    withShorterDescriptions,
    withoutEagerInput,
    milder((body) => record(body.output_config), 'effort'),
    (text, { output_config }) =>
      /adaptive|thinking\.(?:type|display)|output_config|effort/i.test(text) && output_config
        ? thinkByTokens
        : undefined,
    without('thinking'),
    shorter('max_tokens', modest),
  ],
};

type Asked = Pick<LaunchProvider, 'baseUrl' | 'modelId' | 'apiStyle'>;

/** A refusal of something that was said, and not of how it is asked. */
const ABOUT_MESSAGES = /\bmessages\.\d|\binput\[\d|not persisted/;

/** How services answer that they do not have what was asked for. */
const MISSING: ReadonlySet<unknown> = new Set([404, 405, 501]);

/** More than any model has to refuse: one that contradicts itself is not asked for ever. */
const MAX_ADJUSTMENTS = 16;

/** Learns what each model refuses, so that it is asked in its own way from then on. */
export class RefusedMembers {
  readonly #adjustments = new Map<string, Adjustment[]>();
  /** Models that have nothing but chat completions, whatever their settings say. */
  readonly #plain = new Set<string>();

  /** The provider with the format in which its model can be asked. */
  inKnownFormat<Provider extends Asked>(provider: Provider): Provider {
    return this.#plain.has(placeOf(provider))
      ? { ...provider, apiStyle: 'chat_completions' }
      : provider;
  }

  /** Takes out of the request what its model has refused before. */
  leaveOut(body: JsonRecord, provider: Asked): void {
    for (const adjust of this.#adjustments.get(keyOf(provider)) ?? []) adjust(body);
  }

  /** True when the failure is about how `body` asks, and the same can be asked in another way. */
  learn({ errorCode, message, data }: ModelFailure, provider: Asked, body: JsonRecord): boolean {
    if (errorCode === ErrorCodes.CONTEXT_TOO_LARGE || ABOUT_MESSAGES.test(message)) return false;
    if (MISSING.has(data.providerStatus)) return this.#doWithoutFormat(provider);
    if (data.providerStatus !== 400 && data.providerStatus !== 422) return false;
    const key = keyOf(provider);
    const known = this.#adjustments.get(key) ?? [];
    if (known.length >= MAX_ADJUSTMENTS) return false;
    for (const concession of CONCESSIONS[formatOf(provider)]) {
      const adjustment = concession(message, body);
      if (!adjustment) continue;
      this.#adjustments.set(key, [...known, adjustment]);
      return true;
    }
    return false;
  }

  /** Most services have chat completions. Where those are missing, too, the model is. */
  #doWithoutFormat(provider: Asked): boolean {
    const place = placeOf(provider);
    if (formatOf(provider) !== 'chat_completions') {
      this.#plain.add(place);
      return true;
    }
    this.#plain.delete(place);
    return false;
  }
}

const placeOf = ({ baseUrl, modelId }: Asked) => `${baseUrl} ${modelId}`;
const keyOf = ({ apiStyle, baseUrl, modelId }: Asked) => `${apiStyle} ${baseUrl} ${modelId}`;
