import { CodedError } from '#shared/errors';

/** The error for a plugin that asks for something that it can't have. */
export const apiError = (code: string, message: string) => new CodedError(code, message);

export const invalid = (message: string) => apiError('INVALID_ARGUMENT', message);
export const denied = (message: string) => apiError('PERMISSION_DENIED', message);
export const notFound = (message: string) => apiError('NOT_FOUND', message);

/** For a call that nobody answers, or nobody at the moment. */
export const notAvailable = (api: string) =>
  apiError('UNSUPPORTED', `host api not available: ${api}`);
