import type { MessageCreateParamsStreaming } from '@anthropic-ai/sdk/resources/messages';
import type { ChatCompletionCreateParamsStreaming } from 'openai/resources/chat/completions';
import type { ResponseCreateParamsStreaming } from 'openai/resources/responses/responses';
import { messagesClient, openAIClient } from '#node/model-clients';
import type { Replay, RequestFormat } from '#shared/model-requests';
import type { LaunchProvider } from '#shared/sidecar';
import type { JsonRecord } from '#shared/values';
import type { ReplyDelta, ReplyReader } from '../reply.ts';
import { ChatCompletionReader } from './chat-completions.ts';
import { MessageReader } from './messages.ts';
import { ResponseReader } from './responses.ts';

interface Sending {
  provider: LaunchProvider;
  fetch: typeof fetch;
  signal: AbortSignal;
}

/** One of the formats in which a service can be asked. */
interface Format {
  /** Members of the body that make the service stream its reply. */
  streaming: JsonRecord;
  /** Sends the request, and answers the events of the reply. */
  send(body: JsonRecord, sending: Sending): Promise<AsyncIterable<unknown>>;
  Reader: new (onDelta: (delta: ReplyDelta) => void, replay: Omit<Replay, 'pieces'>) => ReplyReader;
}

/** Our own limit counts silence; a reply may take as long as it keeps coming. */
const PATIENT = { timeout: 2 ** 31 - 1 };

// Parts of replies go back as they came, so no type can vouch for the bodies.
export const FORMATS: Record<RequestFormat, Format> = {
  chat_completions: {
    streaming: { stream: true, stream_options: { include_usage: true } },
    async send(body, { provider, fetch, signal }) {
      const client = await openAIClient(provider, { ...PATIENT, fetch });
      return await client.chat.completions.create(
        body as unknown as ChatCompletionCreateParamsStreaming,
        { signal },
      );
    },
    Reader: ChatCompletionReader,
  },
  responses: {
    streaming: { stream: true },
    async send(body, { provider, fetch, signal }) {
      const client = await openAIClient(provider, { ...PATIENT, fetch });
      return await client.responses.create(body as unknown as ResponseCreateParamsStreaming, {
        signal,
      });
    },
    Reader: ResponseReader,
  },
  anthropic_messages: {
    streaming: { stream: true },
    async send(body, { provider, fetch, signal }) {
      const client = await messagesClient(provider, { ...PATIENT, streamIdleTimeout: null, fetch });
      return await client.create(body as unknown as MessageCreateParamsStreaming, { signal });
    },
    Reader: MessageReader,
  },
};
