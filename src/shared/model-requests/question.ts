import type { SessionThinkingLevel } from '#shared/chat';
import { TESSARY_API_STYLES } from '#shared/models';
import type { LaunchProvider } from '#shared/sidecar';
import { type JsonRecord, record } from '#shared/values';

/** The formats in which a model can be asked. */
export type RequestFormat = (typeof TESSARY_API_STYLES)[number];

export const formatOf = ({ apiStyle }: Pick<LaunchProvider, 'apiStyle'>): RequestFormat =>
  TESSARY_API_STYLES.find((style) => style === apiStyle) ?? 'chat_completions';

export interface ModelImage {
  mimeType: string;
  /** Base64. */
  data: string;
}

export interface ModelCall {
  id: string;
  name: string;
  /** Always a JSON object. */
  argumentsText: string;
}

/** Some services take no other ids of calls than those of nine letters and digits. */
const SENT_IDS = 36 ** 9;

/** The id of a call as it is sent. It follows from the call's own, which may have any form. */
export const sentCallId = (id: string): string =>
  [...id]
    .reduce((sum, character) => (sum * 83 + character.charCodeAt(0)) % SENT_IDS, 0)
    .toString(36)
    .padStart(9, '0');

/** One message as a model reads it, in no format yet. Each call is followed by its result. */
export type ModelMessage =
  | { role: 'user'; text: string; images?: readonly ModelImage[] }
  | { role: 'assistant'; text: string; calls?: readonly ModelCall[]; replay?: Replay }
  | { role: 'tool'; callId: string; text: string };

export interface ToolOffer {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters: JsonRecord;
}

/** A question to a model. */
export interface ModelQuestion {
  provider: Pick<
    LaunchProvider,
    'id' | 'apiStyle' | 'modelId' | 'supportsReasoning' | 'modelConfig' | 'webSearch'
  >;
  thinkingLevel: SessionThinkingLevel;
  system?: string;
  messages: readonly ModelMessage[];
  tools?: readonly ToolOffer[];
  /** Longest reply, where somebody has set one. */
  maxTokens?: number;
  /** Names the conversation, so that the service finds what it has kept of its beginning. */
  cacheKey?: string;
  /** Tokens that the question takes, as far as they have been counted. */
  tokens?: number;
}

/**
 * A reply as its model wants to see it again: the pieces that it came in, in their order. Thoughts
 * and searches are sealed and go back as they came. A call stands as the id under which it ran.
 */
export interface Replay {
  format: RequestFormat;
  /** The provider that can read the sealed pieces; no other can. */
  providerId: string;
  modelId: string;
  pieces: (JsonRecord | string)[];
}

/** The replay that is stored with a reply. */
export function readReplay(value: unknown): Replay | undefined {
  const stored = record(value);
  const { pieces } = stored ?? {};
  const isWhole =
    Array.isArray(pieces) &&
    pieces.every((piece) => typeof piece === 'string' || record(piece) !== undefined);
  return isWhole ? (stored as unknown as Replay) : undefined;
}

/** The pieces of a reply, with its calls put in; nothing when they come from another model. */
export function replayed(
  { replay, calls = [] }: Extract<ModelMessage, { role: 'assistant' }>,
  { provider }: ModelQuestion,
  written: (call: ModelCall) => JsonRecord,
): JsonRecord[] | undefined {
  const isOwn =
    replay?.format === formatOf(provider) &&
    replay.providerId === provider.id &&
    replay.modelId === provider.modelId;
  if (!isOwn) return undefined;
  return replay.pieces.flatMap((piece): JsonRecord[] => {
    if (typeof piece !== 'string') return [piece];
    // A call that was cut off may have left no trace.
    return calls.filter(({ id }) => id === piece).map(written);
  });
}

const SHORTEST_REPLY = 1_024;

/**
 * The longest reply that the model's window has room for. What was asked is only counted roughly, and
 * a request that goes beyond the window is refused.
 */
export function roomForReply({ provider, tokens = 0 }: ModelQuestion): number {
  const window = provider.modelConfig?.contextWindow;
  if (!window) return Number.POSITIVE_INFINITY;
  return Math.max(SHORTEST_REPLY, Math.floor(window * 0.95 - tokens * 1.2));
}

/** How hard the model shall think, in the words of the wire; nothing leaves it to the model. */
export function reasoningEffort({
  thinkingLevel,
  provider,
}: Pick<ModelQuestion, 'thinkingLevel' | 'provider'>) {
  if (!provider.supportsReasoning || thinkingLevel === 'omit') return undefined;
  // The wire knows "none" for a model that can do without thinking.
  return thinkingLevel === 'off' ? 'none' : thinkingLevel;
}

export const dataUrl = ({ mimeType, data }: ModelImage) => `data:${mimeType};base64,${data}`;
