import { CodedError } from '#shared/errors';

export const invalid = (message: string) => new CodedError('INVALID_ARGUMENT', message);
export const unsupported = (message: string) =>
  new CodedError('SPEECH_PROTOCOL_UNSUPPORTED', message);
/** The provider, or the plugin that speaks for it, has not answered what it should. */
export const wrongAnswer = (message: string) => new CodedError('PROVIDER_ERROR', message);
