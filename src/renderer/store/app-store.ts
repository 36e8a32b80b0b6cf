import { create } from 'zustand';
import { api } from '#renderer/foundation';
import { createAgentEventSlice } from './agent-events/agent-event-slice.ts';
import { createBootstrap } from './bootstrap/bootstrap.ts';
import { createCatalogSlice } from './catalog/catalog-slice.ts';
import { createInitialAppState } from './initial-state.ts';
import { createMessageSlice } from './messages/message-slice.ts';
import { createNavigationSlice } from './navigation/navigation-slice.ts';
import { createProjectSlice } from './projects/project-slice.ts';
import { createPromptSlice } from './prompts/prompt-slice.ts';
import { createSessionRuntime } from './session-runtime.ts';
import { createAutoTitles } from './sessions/auto-titles.ts';
import { createConfigurationFlush } from './sessions/configuration.ts';
import { createSessionCreation, newTaskOf } from './sessions/creation.ts';
import { createInteractivePromptNotifier } from './sessions/notifier.ts';
import { createSessionSlice } from './sessions/session-slice.ts';
import { createSettingsSlice } from './settings/settings-slice.ts';
import { loadSidebarPreferences } from './sidebar/preferences.ts';
import type { AppStore, StoreAccess } from './store-access.ts';
import { createTranscriptNavigation } from './transcripts/transcript-views.ts';
import { loadWorkPanelWidth } from './work-panel/widths.ts';
import { createWorkPanelSlice } from './work-panel/work-panel-slice.ts';

/** A page has one of these, for as long as it lives. */
export function createAppStore() {
  const preferences = loadSidebarPreferences();

  // The parts know the store before it is made; none of them reads it until somebody acts.
  const store: StoreAccess = {
    get: () => useAppStore.getState(),
    set: (update) => useAppStore.setState(update),
  };
  const runtime = createSessionRuntime({
    store: { get: store.get, set: (update) => useAppStore.setState(update) },
    getSession: api.getSession,
  });
  const transcriptNavigation = createTranscriptNavigation(store);
  const autoTitles = createAutoTitles(store, runtime, preferences.sessionMeta);
  const flushPendingSessionConfiguration = createConfigurationFlush(store, runtime);
  const creation = createSessionCreation(store, runtime);

  const useAppStore = create<AppStore>()(() => ({
    ...createInitialAppState(preferences, loadWorkPanelWidth()),
    ...transcriptNavigation.actions,
    ...createSessionSlice({ store, runtime, creation }),
    ...createPromptSlice({ store, runtime, ...creation }),
    ...createMessageSlice({ store, runtime, flushPendingSessionConfiguration }),
    ...createProjectSlice({ store, runtime, ...autoTitles }),
    ...createCatalogSlice({ store, runtime }),
    ...createAgentEventSlice({
      store,
      runtime,
      ...autoTitles,
      flushPendingSessionConfiguration,
      notifyInteractivePrompt: createInteractivePromptNotifier(store),
    }),
    ...createNavigationSlice({ store, runtime }),
    ...createSettingsSlice(store),
    ...createBootstrap({ store, transcripts: runtime.transcripts }),
    ...createWorkPanelSlice({ store, ...runtime }),
    clearComposerPrefill: () => store.set({ composerPrefill: null }),
  }));

  useAppStore.subscribe(transcriptNavigation.reconcile);

  return {
    /**
     * The selector hook, with `getState`, `setState` and `subscribe` for code outside of components.
     * What a selector answers is compared by identity; actions never change.
     */
    useAppStore,
    /**
     * The active session, or one made of the draft, for what needs a session before the first
     * prompt. null when the user went elsewhere meanwhile.
     */
    async createSessionFromDraft(): Promise<string | null> {
      const { activeSessionId } = store.get();
      if (activeSessionId) return activeSessionId;
      const made = await creation.materializeDraftSession(newTaskOf(store.get()));
      return store.get().activeSessionId === made ? made : null;
    },
  };
}
