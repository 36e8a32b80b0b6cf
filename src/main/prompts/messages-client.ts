import { BaseAnthropic, type ClientOptions } from '@anthropic-ai/sdk/client';
import { Messages } from '@anthropic-ai/sdk/resources/messages';

/** The part of the client that speaks "messages": the rest is as large as all else here. */
export const messagesClient = (options: ClientOptions) => new Messages(new BaseAnthropic(options));
