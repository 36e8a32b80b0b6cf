export * from './account/account.ts';
export { addRemoteModelToProvider } from './bootstrap/platform-models.ts';
export { usePlatformModelSync } from './bootstrap/use-platform-model-sync.ts';
export { usePlatformProviderModels } from './bootstrap/use-platform-provider-models.ts';
export * from './drafts/drafts.ts';
export * from './drafts/fields.ts';
export { fileKind, isImageReference } from './drafts/file-kinds.ts';
export * from './drafts/file-tokens.ts';
export type * from './drafts/records.ts';
export { awaitsPrompt, hasDoubts, sendFromField, withoutArrived } from './drafts/sent-prompts.ts';
export { withoutAnswers } from './messages/deletion.ts';
export { sessionInView } from './navigation/on-screen.ts';
export { changeTogether, createSessionFromDraft, useAppStore } from './page-store.ts';
export { ensureChatAccess } from './prompts/chat-access.ts';
export {
  isPendingQueuedPrompt,
  isPrioritizedQueuedPrompt,
  queuedPromptWords,
} from './prompts/queue.ts';
export * from './rules/folders.ts';
export { isSendFailure } from './rules/message-errors.ts';
export * from './rules/pending-requests.ts';
export { isPendingProposal, isPlanExecutionActive } from './rules/proposals.ts';
export * from './rules/providers.ts';
export { isSessionRunning, runningIdsOf } from './rules/running.ts';
export { findSession, isKeptHere } from './rules/session-rows.ts';
export { projectsByUse } from './rules/session-scope.ts';
export * from './rules/workspace-changes.ts';
export { isSameData } from './same-data.ts';
export { completeModelChoice, defaultThinkingLevel } from './sessions/models.ts';
export type { NewTask } from './sessions/persistence.ts';
export { displayTitle } from './sessions/titles.ts';
export { MAX_PROJECT_NAME_LENGTH } from './sidebar/preferences.ts';
export * from './sidebar/projects.ts';
export { loadRecentProjects, type RecentProject } from './sidebar/recent-projects.ts';
export * from './sidebar/sessions.ts';
export * from './sidebar/sizes.ts';
export type * from './state.ts';
export { readStored, readStoredText, writeStored, writeStoredText } from './storage.ts';
export { isCutMessage } from './transcripts/history-window.ts';
export { mergeTranscripts } from './transcripts/message-lists.ts';
export { isPrompt, isShownMessage, messageThinking } from './transcripts/messages.ts';
export { transcriptViewMessages } from './transcripts/transcript-views.ts';
export { unlessChanged } from './unless-changed.ts';
export * from './work-panel/shown.ts';
export * from './work-panel/tabs.ts';
export * from './work-panel/widths.ts';
