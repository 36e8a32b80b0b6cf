import { ErrorCodes } from '#shared/errors';
import type { LaunchProvider } from '#shared/sidecar';
import { type JsonRecord, record } from '#shared/values';
import type { ModelFailure } from './failure.ts';
import { formatOf, type RequestFormat } from './question.ts';

/** What some models refuse, by the words in which they say so, and how a request does without it. */
type Concession = [refusal: RegExp, make: (body: JsonRecord) => void];

const without = (member: string): Concession => [
  new RegExp(member),
  (body) => {
    delete body[member];
  },
];

/** A limit that every model can reach. */
const MODEST_LENGTH = 8_192;

const THINKING_TOKENS: Record<string, number> = { minimal: 1_024, low: 2_048, medium: 8_192 };
const MOST_THINKING_TOKENS = 24_000;

/** Older models think as many tokens as they are told to, instead of as hard. */
function thinkByTokens(body: JsonRecord): void {
  const { effort } = record(body.output_config) ?? {};
  delete body.output_config;
  if (record(body.thinking)?.type !== 'adaptive') return;
  const room = Math.floor(Number(body.max_tokens) / 2);
  const budget = Math.min(THINKING_TOKENS[String(effort)] ?? MOST_THINKING_TOKENS, room);
  const isPossible = budget >= 1_024 && !goesOnWithoutThoughts(body);
  body.thinking = isPossible ? { type: 'enabled', budget_tokens: budget } : { type: 'disabled' };
}

/** They do not begin to think in the middle of a turn. */
function goesOnWithoutThoughts({ messages }: JsonRecord): boolean {
  const turns = Array.isArray(messages) ? messages : [];
  const [reply, results] = turns.slice(-2).map(({ content }) => content[0]?.type);
  return results === 'tool_result' && !/thinking$/.test(reply);
}

const CONCESSIONS: Record<RequestFormat, Concession[]> = {
  chat_completions: [without('max_tokens'), without('reasoning_effort'), without('stream_options')],
  responses: [
    [/reasoning\.summary|reasoning summar/i, (body) => delete record(body.reasoning)?.summary],
    [/\binclude\b|encrypted content is not supported/i, (body) => delete body.include],
    [/\b(?:parameter|value|argument)\W+reasoning/i, (body) => delete body.reasoning],
    without('max_output_tokens'),
  ],
  anthropic_messages: [
    [/adaptive|thinking\.(?:type|display)|output_config|effort/i, thinkByTokens],
    without('thinking'),
    [
      /max_tokens/,
      (body) => {
        body.max_tokens = Math.min(Number(body.max_tokens), MODEST_LENGTH);
      },
    ],
  ],
};

type Asked = Pick<LaunchProvider, 'baseUrl' | 'modelId' | 'apiStyle'>;

/** A refusal of something that was said, and not of how it is asked. */
const ABOUT_MESSAGES = /\bmessages\.\d|\binput\[\d/;

/** Learns what each model refuses, so that it is asked in its own way from then on. */
export class RefusedMembers {
  readonly #refused = new Map<string, Set<Concession>>();

  /** Takes out of the request what its model has refused before. */
  leaveOut(body: JsonRecord, provider: Asked): void {
    const refused = this.#refused.get(keyOf(provider));
    for (const concession of CONCESSIONS[formatOf(provider)]) {
      if (refused?.has(concession)) concession[1](body);
    }
  }

  /** True when the failure is about such a member, and the same request can succeed without it. */
  learn({ errorCode, message, data }: ModelFailure, provider: Asked): boolean {
    if (data.providerStatus !== 400 && data.providerStatus !== 422) return false;
    if (errorCode === ErrorCodes.CONTEXT_TOO_LARGE || ABOUT_MESSAGES.test(message)) return false;
    const key = keyOf(provider);
    const known = this.#refused.get(key) ?? new Set();
    const concession = CONCESSIONS[formatOf(provider)].find(
      (candidate) => !known.has(candidate) && candidate[0].test(message),
    );
    if (!concession) return false;
    this.#refused.set(key, known.add(concession));
    return true;
  }
}

const keyOf = ({ apiStyle, baseUrl, modelId }: Asked) => `${apiStyle} ${baseUrl} ${modelId}`;
