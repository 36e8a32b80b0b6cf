/** What requests to a model have in common, whichever process sends them. */
export { chatCompletionsBody } from './chat-completions.ts';
export { clientOptions, messagesClientOptions } from './client-options.ts';
export { type FailureDetails, ModelFailure, modelFailure, withoutSecrets } from './failure.ts';
export { messagesBody } from './messages.ts';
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
export { RefusedMembers } from './refused.ts';
export { responsesBody } from './responses.ts';
export { retryDelayMs } from './retry.ts';
export { usageOf } from './usage.ts';
