import { createAppStore } from './app-store.ts';

/** The store of this page. */
export const { useAppStore, changeTogether, createSessionFromDraft } = createAppStore();
