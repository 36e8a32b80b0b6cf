import { create } from 'zustand';
import { api } from '#renderer/foundation';
import { createAgentEventSlice } from './agent-events/agent-event-slice.ts';
import { createBootstrap } from './bootstrap/bootstrap.ts';
import { createCatalogSlice } from './catalog/catalog-slice.ts';
import { tellTogether } from './changes-together.ts';
import { createInitialAppState } from './initial-state.ts';
import { createMessageSlice } from './messages/message-slice.ts';
import { createNavigationSlice } from './navigation/navigation-slice.ts';
import { createProjectSlice } from './projects/project-slice.ts';
import { createPromptSlice } from './prompts/prompt-slice.ts';
import { createSessionRuntime } from './session-runtime.ts';
import { createAutoTitleRuntime } from './sessions/auto-titles.ts';
import { createInteractivePromptNotifier } from './sessions/notifier.ts';
import { createSessionPersistence } from './sessions/persistence.ts';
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
  const appStoreAccess: StoreAccess = {
    get: () => useAppStore.getState(),
    set: (update) => useAppStore.setState(update),
  };
  const sessionRuntime = createSessionRuntime({
    store: { get: appStoreAccess.get, set: (update) => useAppStore.setState(update) },
    getSession: api.getSession,
  });
  const shared = { store: appStoreAccess, runtime: sessionRuntime };
  const transcriptNavigation = createTranscriptNavigation(appStoreAccess);
  const autoTitles = createAutoTitleRuntime({
    ...shared,
    initialSessionMeta: preferences.sessionMeta,
  });
  const persistence = createSessionPersistence(shared);

  let changeTogether = (change: () => void) => change();
  const useAppStore = create<AppStore>()((_set, _get, store) => {
    changeTogether = tellTogether(store);
    return {
      ...createInitialAppState(preferences, loadWorkPanelWidth()),
      ...transcriptNavigation.actions,
      ...createSessionSlice({ ...shared, persistence }),
      ...createPromptSlice({ ...shared, ...persistence }),
      ...createMessageSlice({ ...shared, ...persistence }),
      ...createProjectSlice({ ...shared, ...autoTitles }),
      ...createCatalogSlice(shared),
      ...createAgentEventSlice({
        ...shared,
        ...autoTitles,
        ...persistence,
        notifyInteractivePrompt: createInteractivePromptNotifier(appStoreAccess),
      }),
      ...createNavigationSlice(shared),
      ...createSettingsSlice(appStoreAccess),
      ...createBootstrap(shared),
      ...createWorkPanelSlice({ store: appStoreAccess, ...sessionRuntime }),
    };
  });

  useAppStore.subscribe(transcriptNavigation.reconcile);

  return {
    /**
     * The selector hook, with `getState`, `setState` and `subscribe` for code outside of components.
     * What a selector answers is compared by identity; actions never change.
     */
    useAppStore,
    /** For what comes in numbers, such as the agent's events: the page draws them once. */
    changeTogether,
    /**
     * The active session, or one made of the draft, for what needs a session before the first
     * prompt. null when the user went elsewhere meanwhile.
     */
    async createSessionFromDraft(): Promise<string | null> {
      const { activeSessionId } = useAppStore.getState();
      if (activeSessionId) return activeSessionId;
      const made = await persistence.materializeDraftSession(persistence.homeTask());
      return useAppStore.getState().activeSessionId === made ? made : null;
    },
  };
}
