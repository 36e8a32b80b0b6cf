import { CodedError } from '#shared/errors';

/** What a part of the application answers that is still to be built. */
export function notAvailableYet(what: string): CodedError {
  return new CodedError('UNSUPPORTED', `${what} is not available yet`);
}
