import { setTimeout as delay } from 'node:timers/promises';
import type { SessionThinkingLevel, TokenUsage } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import {
  formatOf,
  type ModelFailure,
  modelFailure,
  RefusedMembers,
  requestBody,
  retryDelayMs,
  usageOf,
} from '#shared/model-requests';
import { clampThinkingLevel } from '#shared/models';
import type { LaunchProvider } from '#shared/sidecar';
import type { JsonRecord } from '#shared/values';
import { FORMATS } from './formats.ts';

/** A single question to a model, without tools. */
export interface OneShotRequest {
  systemPrompt?: string;
  messages: { role: 'user' | 'assistant'; content: string }[];
}

export interface OneShotOptions {
  signal?: AbortSignal;
  /** How to fail when the model has nothing to say. */
  emptyErrorCode?: string;
  emptyErrorMessage?: string;
  /** Answers the part of the text that counts. Without one, the model has said nothing. */
  clean?(text: string): string;
}

export interface OneShotAnswer {
  text: string;
  usage?: TokenUsage;
}

export type CompleteOneShot = (
  provider: LaunchProvider,
  request: OneShotRequest,
  thinkingLevel: SessionThinkingLevel,
  options?: OneShotOptions,
) => Promise<OneShotAnswer>;

const MAX_RETRIES = 3;
/** Only a guess, so that a long question leaves room for its answer. */
const CHARS_PER_TOKEN = 3;

/** Some models think aloud before they answer. */
const withoutThoughts = (text: string) => text.replace(/^\s*<think>.*?<\/think>/s, '');

function longestAnswer({ modelConfig }: LaunchProvider, request: OneShotRequest) {
  if (!modelConfig || modelConfig.generic) return undefined;
  const question = [request.systemPrompt ?? '', ...request.messages.map(({ content }) => content)];
  const tokens = Math.ceil(question.join('').length / CHARS_PER_TOKEN);
  return Math.max(1, Math.min(modelConfig.maxTokens, modelConfig.contextWindow - tokens));
}

/** Every failure says in its data, too, what it is and whether the same request may succeed later. */
function failure(errorCode: string, message: string, retriable: boolean): CodedError {
  return new CodedError(errorCode, message, { errorCode, retriable });
}

/** `pause` waits between two tries, and fails as soon as the signal says so. */
export function createOneShot({
  pause = (ms: number, signal?: AbortSignal): Promise<unknown> => delay(ms, undefined, { signal }),
} = {}): CompleteOneShot {
  const refused = new RefusedMembers();

  function bodyOf(
    provider: LaunchProvider,
    request: OneShotRequest,
    thinkingLevel: SessionThinkingLevel,
  ): JsonRecord {
    const body = requestBody({
      // These questions need no search of the web.
      provider: { ...provider, webSearch: undefined },
      thinkingLevel: clampThinkingLevel(provider, thinkingLevel),
      system: request.systemPrompt,
      messages: request.messages.map(({ role, content: text }) => ({ role, text })),
      maxTokens: longestAnswer(provider, request),
    });
    refused.leaveOut(body, provider);
    return body;
  }

  async function attempt(
    provider: LaunchProvider,
    body: JsonRecord,
    signal: AbortSignal | undefined,
  ): Promise<OneShotAnswer> {
    const format = formatOf(provider);
    const { text, usage } = await FORMATS[format].ask(body, provider, signal);
    return { text: withoutThoughts(text).trim(), usage: usageOf(format, usage) };
  }

  /** Does what may let the next try succeed, or gives up. */
  async function recover(
    error: ModelFailure,
    provider: LaunchProvider,
    body: JsonRecord,
    retry: number,
    signal: AbortSignal | undefined,
  ): Promise<void> {
    if (refused.learn(error, provider, body)) return;
    const wait = retry > MAX_RETRIES ? undefined : retryDelayMs(retry, error);
    if (wait === undefined) throw failure(error.errorCode, error.message, error.data.retriable);
    await pause(wait, signal);
  }

  return async (asked, request, thinkingLevel, options = {}) => {
    const {
      signal,
      emptyErrorCode = 'EMPTY_COMPLETION',
      emptyErrorMessage = 'The model returned no text.',
      clean = (text) => text,
    } = options;
    try {
      for (let retry = 1; ; retry += 1) {
        signal?.throwIfAborted();
        const provider = refused.inKnownFormat(asked);
        const body = bodyOf(provider, request, thinkingLevel);
        try {
          const answer = await attempt(provider, body, signal);
          const text = clean(answer.text);
          if (text) return { ...answer, text };
          throw failure(emptyErrorCode, emptyErrorMessage, false);
        } catch (error) {
          if (error instanceof CodedError) throw error;
          await recover(modelFailure(error, provider, false), provider, body, retry, signal);
        }
      }
    } catch (error) {
      if (!signal?.aborted) throw error;
      throw failure(ErrorCodes.TURN_ABORTED, 'The completion was aborted.', false);
    }
  };
}
