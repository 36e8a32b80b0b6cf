export * from './account/account.ts';
export {
  addRemoteModelToProvider,
  refreshProviderModelsFromRemote,
} from './bootstrap/platform-models.ts';
export { usePlatformModelSync } from './bootstrap/use-platform-model-sync.ts';
export {
  ASK_TOOL_CUSTOM_ANSWER,
  type AskAnswer,
  answerValues,
  askAnswersOf,
  initialAskAnswers,
  withAskChoice,
} from './composer/ask-answers.ts';
export * from './composer/choices.ts';
export * from './composer/commands.ts';
export * from './composer/drafts.ts';
export type * from './composer/records.ts';
export * from './composer/references.ts';
export * from './composer/transfer.ts';
export * from './composer/voice.ts';
export type * from './navigation/actions.ts';
export { transcriptViewMessages } from './navigation/transcript.ts';
export { createSessionFromDraft, useAppStore } from './page-store.ts';
export type * from './prompts/actions.ts';
export { ensureChatAccess } from './prompts/chat-access.ts';
export { isSendFailure } from './prompts/failures.ts';
export { isPendingQueuedPrompt, isPrioritizedQueuedPrompt } from './prompts/queue.ts';
export * from './rules/context-usage.ts';
export * from './rules/durations.ts';
export * from './rules/pending-requests.ts';
export * from './rules/providers.ts';
export * from './rules/tool-names.ts';
export * from './rules/tool-summaries.ts';
export * from './rules/tool-usage.ts';
export * from './rules/workspace-changes.ts';
export { normalizeWorkspacePath } from './runtime/paths.ts';
export {
  MAX_PROJECT_NAME_LENGTH,
  projectName,
} from './sidebar/preferences.ts';
export * from './sidebar/projects.ts';
export * from './sidebar/sessions.ts';
export * from './sidebar/sizes.ts';
export type * from './state.ts';
export * from './transcript/context-summary.ts';
export type * from './transcript/delegates.ts';
export type * from './transcript/entries.ts';
export { hasText, messageThinking } from './transcript/messages.ts';
export { createTranscriptProjection } from './transcript/projection.ts';
export { reuseEqualMap, sameDelegateGroup } from './transcript/reuse.ts';
export * from './transcript/turns.ts';
export * from './work-panel/tabs.ts';
export * from './work-panel/widths.ts';
