import type { AgentEventActions } from './agent-events/agent-event-actions.ts';
import type { BootstrapActions } from './bootstrap/bootstrap-actions.ts';
import type { CatalogActions } from './catalog/catalog-actions.ts';
import type { MessageActions } from './messages/message-actions.ts';
import type { NavigationActions } from './navigation/navigation-actions.ts';
import type { ProjectActions } from './projects/project-actions.ts';
import type { PromptActions } from './prompts/prompt-actions.ts';
import type { SessionActions } from './sessions/session-actions.ts';
import type { SettingsActions } from './settings/settings-actions.ts';
import type { AppState } from './state.ts';
import type { TranscriptNavigationActions } from './transcripts/transcript-actions.ts';
import type { WorkPanelActions } from './work-panel/work-panel-actions.ts';

export interface AppStore
  extends AppState,
    SessionActions,
    PromptActions,
    MessageActions,
    ProjectActions,
    CatalogActions,
    AgentEventActions,
    NavigationActions,
    TranscriptNavigationActions,
    WorkPanelActions,
    SettingsActions,
    BootstrapActions {}

/**
 * The part of the state that `Transcripts` alone writes: the session on screen, and the
 * transcripts.
 */
type TranscriptState = Pick<
  AppState,
  'activeSessionId' | 'messages' | 'sessionHistory' | 'retainedSessionIds' | 'retainedTranscripts'
>;

/** The part of the store that every slice may change. */
export type StateChange = Partial<Omit<AppStore, keyof TranscriptState>> & {
  [Key in keyof TranscriptState]?: never;
};

/** How slices and runtimes reach the store. It may be handed out before the store is made. */
export interface StoreAccess {
  get(): AppStore;
  /** An updater that answers the state it was given changes nothing, and no listener runs. */
  set(update: StateChange | ((state: AppStore) => StateChange | AppStore)): void;
}
