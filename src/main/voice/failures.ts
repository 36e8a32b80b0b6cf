import { messageOf } from '#shared/errors';
import type { TextKey } from '#shared/texts';

type FailureIn<Key> = Key extends `asr.errors.${infer Name}` ? Name : never;

const KEY = /^asr\.errors\.[A-Za-z]+(?::\d{3})?$/;

/** A refusal of voice input. Its message is the key of the text that the user reads. */
export const voiceFailure = (name: FailureIn<TextKey>, detail?: number): Error =>
  new Error(`asr.errors.${name}${detail === undefined ? '' : `:${detail}`}`);

/** The key of the text that tells a failure. */
export function safeVoiceError(error: unknown): string {
  const message = messageOf(error);
  return KEY.test(message) ? message : 'asr.errors.failed';
}
