// The part of the package that speaks "messages": the rest is as large as all else here.
export { BaseAnthropic } from '@anthropic-ai/sdk/client';
export { Messages } from '@anthropic-ai/sdk/resources/messages';
