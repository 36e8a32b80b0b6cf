import process from 'node:process';
import type { ClientOptions as MessagesOptions } from '@anthropic-ai/sdk/client';
import type { ClientOptions } from 'openai';
import { clientOptions, messagesClientOptions } from '#shared/model-requests';
import type { LaunchProvider } from '#shared/sidecar';

// Clients are loaded with the first request: the programs are up sooner without them.

/** Speaks "chat completions" and "responses". */
export async function openAIClient(provider: LaunchProvider, options: ClientOptions) {
  const { OpenAIClient } = await import('./openai.ts');
  return new OpenAIClient({
    ...clientOptions(provider, process.env.OPENAI_CUSTOM_HEADERS),
    ...options,
  });
}

/** Speaks "messages". */
export async function messagesClient(provider: LaunchProvider, options: MessagesOptions) {
  const { MessagesClient, Messages } = await import('./messages.ts');
  return new Messages(
    new MessagesClient({
      ...messagesClientOptions(provider, process.env.ANTHROPIC_CUSTOM_HEADERS),
      ...options,
    }),
  );
}
