/*
 * Asks a model service for one complete answer, in whichever of three request formats it speaks.
 * Each entry of `FORMATS` makes a client for the provider, sends the body as it is and reduces the
 * reply to its text and the usage. Failures reject the promise.
 */
import type { MessageCreateParamsNonStreaming } from '@anthropic-ai/sdk/resources/messages';
import type { ChatCompletionCreateParamsNonStreaming } from 'openai/resources/chat/completions';
import type { ResponseCreateParamsNonStreaming } from 'openai/resources/responses/responses';
import { messagesClient, openAIClient } from '#node/model-clients';
import type { RequestFormat } from '#shared/model-requests';
import type { LaunchProvider } from '#shared/sidecar';
import { type JsonRecord, recordsOf } from '#shared/values';

interface WholeAnswer {
  text: string;
  /** As the service counts it. */
  usage: unknown;
}

/** One of the formats in which a service can be asked, for an answer in one piece. */
interface Format {
  ask(body: JsonRecord, provider: LaunchProvider, signal?: AbortSignal): Promise<WholeAnswer>;
}

/**
 * Milliseconds, so two minutes: without streaming, nothing arrives until the whole answer is
 * written.
 */
const PATIENT = { timeout: 120_000 };

/** The texts of a list of which not all entries have one. */
const textIn = (parts: unknown) =>
  recordsOf(parts)
    .map(({ text }) => (typeof text === 'string' ? text : ''))
    .join('');

// An answer may lack whatever its type promises.
export const FORMATS: Record<RequestFormat, Format> = {
  chat_completions: {
    async ask(body, provider, signal) {
      const client = await openAIClient(provider, PATIENT);
      // The casts only satisfy the compiler; nothing checks the body here.
      const { choices, usage } = await client.chat.completions.create(
        body as unknown as ChatCompletionCreateParamsNonStreaming,
        { signal },
      );
      return { text: choices?.[0]?.message?.content ?? '', usage };
    },
  },
  responses: {
    async ask(body, provider, signal) {
      const client = await openAIClient(provider, PATIENT);
      const { output, usage, error } = await client.responses.create(
        body as unknown as ResponseCreateParamsNonStreaming,
        { signal },
      );
      // A failed response can arrive as an ordinary result, which would otherwise pass for an
      // empty answer.
      if (error) throw Object.assign(new Error(error.message), { code: error.code, error });
      // The output also lists items such as reasoning. Parts of one message join directly,
      // messages with a blank line: `a`, `b` and then `c` give `ab\n\nc`.
      const messages = recordsOf(output).filter(({ type }) => type === 'message');
      return { text: messages.map(({ content }) => textIn(content)).join('\n\n'), usage };
    },
  },
  anthropic_messages: {
    async ask(body, provider, signal) {
      const client = await messagesClient(provider, PATIENT);
      const { content, usage } = await client.create(
        body as unknown as MessageCreateParamsNonStreaming,
        { signal },
      );
      // Blocks without a text, such as tool calls, add nothing.
      return { text: textIn(content), usage };
    },
  },
};
