/** Why something about the account failed. */
export class AccountError extends Error {
  constructor(
    /** One of the account's own codes, or the one that the service gave. */
    readonly code: string,
    /** A text, or the key of one. Never holds a secret. */
    message: string,
    /** True when the service itself has refused; it hasn't done what was asked then. */
    readonly rejected = false,
    cause?: unknown,
  ) {
    super(message, { cause });
    this.name = 'AccountError';
  }
}

/** The message of an account error, which the user may read; the fallback for any other. */
export const accountReason = (error: unknown, fallback: string): string =>
  error instanceof AccountError ? error.message : fallback;
