/** What requests to a model have in common, whichever process sends them. */
export { type FailureDetails, ModelFailure, modelFailure, withoutSecrets } from './failure.ts';
export { retryDelayMs } from './retry.ts';
export { clientOptions, modelMembers, RefusedMembers, usageOf } from './wire.ts';
