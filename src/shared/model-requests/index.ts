/** The common parts of requests to a model, whichever process sends them. */
export { ownArguments } from './arguments.ts';
export { requestBody } from './body.ts';
export { clientOptions, messagesClientOptions } from './client-options.ts';
export { ModelFailure, modelFailure } from './failure.ts';
export {
  formatOf,
  type ModelCall,
  type ModelImage,
  type ModelMessage,
  type ModelQuestion,
  type Replay,
  type RequestFormat,
  readReplay,
  type ToolOffer,
} from './question.ts';
export { ABOUT_DESCRIPTIONS, RefusedMembers } from './refused.ts';
export { retryDelayMs } from './retry.ts';
export { usageOf } from './usage.ts';
