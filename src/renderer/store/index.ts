export { createSessionFromDraft, useAppStore } from './page-store.ts';
