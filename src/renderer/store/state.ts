import type {
  AgentStatus,
  AskToolRequest,
  CompactionMark,
  PermissionMode,
  PlanningState,
  PlanProposal,
  SessionMode,
  SessionRecord,
  SessionThinkingLevel,
  ToolPermissionRequest,
  TranscriptMessage,
} from '#shared/chat';
import type { NotificationRecord, Onboarding, Workspace } from '#shared/host';
import type { PluginRecord, PluginTheme, PluginView, RequestAnswer } from '#shared/ipc';
import type { ModelInfo, ProviderRow } from '#shared/models';
import type { SessionMeta, SessionOutcome, SessionSort } from '#shared/sessions';
import type { AppSettings } from '#shared/settings';
import type { AgentEventActions } from './agent-events/actions.ts';
import type { BootstrapActions } from './bootstrap/actions.ts';
import type { CatalogActions } from './catalog/actions.ts';
import type { DraftText } from './composer/records.ts';
import type { MessageActions } from './messages/actions.ts';
import type {
  NavEntry,
  NavigationActions,
  Page,
  Toast,
  TranscriptNavigationActions,
  TranscriptView,
} from './navigation/actions.ts';
import type { ProjectActions, ProjectMeta } from './projects/actions.ts';
import type { PromptActions, QueuedPromptItem } from './prompts/actions.ts';
import type { SessionActions } from './sessions/actions.ts';
import type { SettingsActions } from './settings/slice.ts';
import type {
  WorkPanelActions,
  WorkPanelContext,
  WorkPanelFileRequest,
  WorkPanelTab,
} from './work-panel/actions.ts';

/** A session as the lists show it, with the user's marks on it. */
export interface SessionRow extends SessionRecord {
  pinned: boolean;
  archived: boolean;
}

/** What is chosen in the composer before the first prompt makes a session of it. */
export interface DraftConfiguration {
  mode: SessionMode;
  thinkingLevel?: SessionThinkingLevel;
  providerId?: string;
  modelId?: string;
  permissionMode?: PermissionMode;
}

/** Which part of a transcript is loaded. */
export interface SessionHistoryWindow {
  /** Position of the first loaded message in the whole transcript. */
  messageStart: number;
  hasMoreBefore: boolean;
  /** Long texts may be cut; whoever needs one whole reads it again. */
  contentLimited?: boolean;
}

export interface LatestTurnResult {
  status: 'completed' | 'failed';
  turnId: string;
  /** Milliseconds since the epoch. */
  finishedAt: number;
  errorCode?: string;
}

/** `receivedAt`, in milliseconds since the epoch, is when the time for an answer began. */
export type PendingPermission = ToolPermissionRequest & { receivedAt: number };

/** The pairs of one meaning are kept in step: some views read the older name. */
export interface SessionView {
  sort: SessionSort;
  sortBy: SessionSort;
  archived: boolean;
  showArchived: boolean;
}

/** The value of each session that has one. */
export type BySession<Value> = Record<string, Value>;

/**
 * All that the page shows. Values are never changed in place: what is unchanged stays the same
 * object, and views rely on that to skip work.
 */
export interface AppState {
  /** The first reads have settled, well or not. */
  ready: boolean;
  healthOk: boolean;
  version: RequestAnswer<'appGetVersion'> | null;
  settings: AppSettings | null;
  onboarding: Onboarding | null;

  sessions: SessionRow[];
  sessionMeta: SessionMeta;
  sessionView: SessionView;
  /** Absent while the chat shows a draft. */
  activeSessionId?: string;
  /** The session on its way to the screen. */
  selectingSessionId?: string;
  draftConfiguration: DraftConfiguration | null;

  /** The active project. */
  workspace: Workspace | null;
  activeProjectPath?: string;
  openProjects: Workspace[];
  /** In the order of opening, the latest last. */
  openProjectPaths: string[];
  createProjectDialogOpen: boolean;
  projectMeta: ProjectMeta;
  /** By normalised path. */
  projectCollapsed: Record<string, boolean>;
  projectSort: SessionSort;

  /** The transcript of the active session. */
  messages: TranscriptMessage[];
  sessionHistory: BySession<SessionHistoryWindow>;
  /** The sessions shown last, newest first, whose transcripts stay drawn. */
  retainedSessionIds: string[];
  retainedTranscripts: BySession<TranscriptMessage[]>;
  /** Where the user has left the latest messages of a session. */
  transcriptViews: BySession<TranscriptView>;
  dismissedAssistantErrorMessages: Record<string, true>;
  sessionCompactions: BySession<CompactionMark[]>;

  /** Whether the active session runs. */
  isRunning: boolean;
  runningSessions: BySession<boolean>;
  agentStatuses: BySession<AgentStatus>;
  latestTurnResults: BySession<LatestTurnResult>;
  /** Results that the user has not seen. */
  sessionOutcomes: BySession<SessionOutcome>;
  pendingPermissions: BySession<PendingPermission[]>;
  pendingAsks: BySession<AskToolRequest[]>;
  queuedPrompts: BySession<QueuedPromptItem[]>;
  planningStates: BySession<PlanningState>;
  /** The proposals that wait for the user's decision. */
  pendingPlans: BySession<PlanProposal>;
  /** Each session's latest proposal, decided or not. */
  planCheckpoints: BySession<PlanProposal>;

  providers: ProviderRow[];
  /** By provider. */
  providerModels: Record<string, ModelInfo[]>;
  plugins: PluginRecord[];
  pluginThemes: PluginTheme[];
  pluginViews: PluginView[];
  /** Newest first. */
  notifications: NotificationRecord[];
  unreadNotificationCount: number;

  page: Page;
  settingsTab: string;
  settingsAnchor: string | null;
  /** Raised by every request for a tab, so that the same one can be asked for again. */
  settingsTabNonce: number;
  navStack: NavEntry[];
  navIndex: number;
  toasts: Toast[];

  workPanelOpen: boolean;
  workPanelTabs: WorkPanelTab[];
  activeWorkPanelTabId: string | null;
  workPanelFileRequest: WorkPanelFileRequest | null;
  workPanelContexts: BySession<WorkPanelContext>;
  /** In pixels, the same for all sessions. */
  workPanelWidth: number;

  /** What the composer is to load. */
  composerPrefill: (DraftText & { sessionId: string }) | null;
  /** What went wrong, as the chat shows it. */
  error: string | null;
  errorCode: string | null;
  errorRetriable: boolean | null;
}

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
    BootstrapActions {
  clearComposerPrefill(): void;
}

/** How slices and runtimes reach the store. It may be handed out before the store is made. */
export interface StoreAccess {
  get(): AppStore;
  /** An updater that answers the state it was given changes nothing and tells nobody. */
  set(update: Partial<AppStore> | ((state: AppStore) => Partial<AppStore>)): void;
}
