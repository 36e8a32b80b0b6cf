import { CodedError } from '#shared/errors';

/** The kinds of failures, by the words that the settings know. */
export type SyncFailure =
  | 'AUTH'
  | 'PERMISSION'
  | 'NOT_FOUND'
  | 'CONFLICT'
  | 'QUOTA'
  | 'RATE_LIMIT'
  | 'SERVER'
  | 'TIMEOUT'
  | 'NETWORK'
  | 'REDIRECT'
  | 'UNSUPPORTED'
  | 'LOCKED'
  | 'INVALID'
  | 'PASSWORD'
  | 'PASSWORD_TOO_SHORT'
  | 'LIMIT_EXCEEDED'
  | 'DAMAGED'
  | 'SET_BACK'
  | 'UNUSABLE'
  /** The other devices use the vault in another mode. */
  | 'MODE'
  /** Something on this device, such as a full disk. */
  | 'DEVICE'
  /** The vault was written by a newer version of the program. */
  | 'NEWER';

/** The page tells failures apart by the code within the text. */
export class SyncError extends CodedError {
  constructor(
    readonly failure: SyncFailure,
    message: string,
    /** When to try again, as the server has said it. */
    readonly retryAfterMs?: number,
  ) {
    super(`CONFIG_SYNC_${failure}`, `CONFIG_SYNC_${failure}: ${message}`);
  }
}
