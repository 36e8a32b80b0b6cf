export * from './account/account.ts';
export { addRemoteModelToProvider } from './bootstrap/platform-models.ts';
export { usePlatformModelSync } from './bootstrap/use-platform-model-sync.ts';
export { createSessionFromDraft, useAppStore } from './page-store.ts';
export { ensureChatAccess } from './prompts/chat-access.ts';
export type * from './state.ts';
