import type { Toast } from '#renderer/kit';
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
import type { NotificationRecord, Onboarding, WorkspaceRecord } from '#shared/host';
import type { AppVersionInfo, PluginRecord, PluginTheme, PluginViewDescriptor } from '#shared/ipc';
import type { ModelInfo, ProviderRow } from '#shared/models';
import type { SessionOutcome } from '#shared/notices';
import type { SessionMeta, SessionSort } from '#shared/sessions';
import type { AppSettings } from '#shared/settings';
import type { TextKey } from '#shared/texts';
import type { DraftText } from './drafts/records.ts';
import type { WorkPanelTabKind } from './work-panel/tabs.ts';

/** A session as the lists show it, with the user's marks on it. */
export interface SessionRow extends SessionRecord {
  pinned: boolean;
  archived: boolean;
}

/** The choices in the composer before the first prompt makes a session of them. */
export interface DraftConfiguration {
  mode: SessionMode;
  thinkingLevel?: SessionThinkingLevel;
  providerId?: string;
  modelId?: string;
  permissionMode?: PermissionMode;
}

/** The part of a transcript that is loaded. */
export interface SessionHistoryWindow {
  /** Position of the first loaded message in the whole transcript. */
  messageStart: number;
  hasMoreBefore: boolean;
  /** Long texts may be cut; read the message again for the whole one. */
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

/** `sortBy` is always the same as `sort`, and `showArchived` as `archived`. */
export interface SessionView {
  sort: SessionSort;
  sortBy: SessionSort;
  archived: boolean;
  showArchived: boolean;
}

/** The user's marks of one project in the sidebar. */
export interface ProjectMark {
  name?: string;
  pinned?: boolean;
  archived?: boolean;
  collapsed?: boolean;
  /** Place in the manual order, from 0. */
  order?: number;
}

/** The user's marks of projects, by `folderKey`. */
export type ProjectMeta = Record<string, ProjectMark | undefined>;

export type Page = 'chat' | 'settings' | 'plugins' | 'scheduled' | 'pulls';

/** One step of the way back and forward. */
export interface NavEntry {
  page: Page;
  /** The session of the chat; absent for a draft. */
  sessionId?: string;
}

/** A message that a search has found. */
export interface TranscriptFocus {
  sessionId: string;
  messageId: string;
  query?: string;
  requestId: number;
}

/** The part of a transcript that the user looks at, away from the latest messages. */
export interface TranscriptView {
  messages: TranscriptMessage[];
  messageStart: number;
  messageEnd?: number;
  hasMoreBefore: boolean;
  hasMoreAfter: boolean;
  /** The task that a subagent's message belongs to. */
  parentMessage?: TranscriptMessage;
  focus: TranscriptFocus | null;
  loading: 'target' | 'before' | 'after' | null;
}

/** A prompt that waits for the running turn. */
export interface QueuedPromptItem {
  /** "pending:…" until the main process has taken it. */
  id: string;
  /** The id that its message has. */
  messageId: string;
  sessionId: string;
  content: string;
  /** The draft for editing the prompt again. */
  draft: DraftText;
  /** Milliseconds since the epoch. */
  createdAt: number;
  /** Set when it was moved to the front. */
  priority?: number;
  /** Set when another session has sent it: its words are not the user's to edit. */
  sessionMessageId?: string;
}

export interface WorkPanelTab {
  /** Unique within a session's panel. */
  id: string;
  kind: WorkPanelTabKind;
  /** A file's path, "<plugin>/<view>", or a subagent's id. */
  resource?: string;
  /** The address at which a plugin's view opens. */
  location?: string;
  label?: string;
  mimeType?: string;
}

/** The panel of one session. */
export interface WorkPanelContext {
  open: boolean;
  tabs: WorkPanelTab[];
  activeTabId: string | null;
  fileRequest: WorkPanelFileRequest | null;
}

export interface WorkPanelFileRequest {
  path: string;
  /** Higher with every request, so that the same file can be asked for again. */
  seq: number;
  mimeType?: string;
}

/** The value of each session that has one. */
export type BySession<Value> = Record<string, Value>;

/** Values of single sessions. All of them are forgotten with their session. */
interface SessionValues {
  /** The user's marks. */
  sessionMeta: SessionMeta[string];
  /** The part of the transcript that is known. */
  sessionHistory: SessionHistoryWindow;
  /** Transcripts that stay drawn, as they were when they were last on screen. */
  retainedTranscripts: TranscriptMessage[];
  /** The place where the user has left the latest messages. */
  transcriptViews: TranscriptView;
  sessionCompactions: CompactionMark[];
  /** The message that is about to be deleted, with all that has come of it. */
  deletedMessages: string;

  /** See `isSessionRunning`. */
  runningSessions: boolean;
  /** The user has stopped the turn, which takes a moment to end. */
  stoppingSessions: true;
  agentStatuses: AgentStatus;
  latestTurnResults: LatestTurnResult;
  /** Results that the user has not seen. */
  sessionOutcomes: SessionOutcome;
  pendingPermissions: PendingPermission[];
  pendingAsks: AskToolRequest[];
  queuedPrompts: QueuedPromptItem[];
  planningStates: PlanningState;
  /** The proposal that waits for the user's decision. */
  pendingPlans: PlanProposal;
  /** The latest proposal, decided or not. */
  planCheckpoints: PlanProposal;
  workPanelContexts: WorkPanelContext;
}

export type SessionState = { [Key in keyof SessionValues]: BySession<SessionValues[Key]> };

/**
 * Everything that the page shows. Values are never changed in place: unchanged ones stay the same
 * object, and views rely on that to skip work.
 */
export interface AppState extends SessionState {
  /** The first reads have settled, well or not. */
  ready: boolean;
  healthOk: boolean;
  version: AppVersionInfo | null;
  settings: AppSettings | null;
  onboarding: Onboarding | null;

  sessions: SessionRow[];
  /** The window stands already, and the list of sessions is still on its way. */
  areSessionsPending: boolean;
  sessionView: SessionView;
  /** Absent while the chat shows a draft. */
  activeSessionId?: string;
  /** The session on its way to the screen. */
  selectingSessionId?: string;
  draftConfiguration: DraftConfiguration | null;

  /** The active project. */
  workspace: WorkspaceRecord | null;
  activeProjectPath?: string;
  openProjects: WorkspaceRecord[];
  /** The open projects in the order of opening, the latest last. */
  openProjectPaths: string[];
  createProjectDialogOpen: boolean;
  projectMeta: ProjectMeta;
  /** Folded projects, by `folderKey`. */
  projectCollapsed: Record<string, boolean>;
  projectSort: SessionSort;

  /** The transcript of the active session. */
  messages: TranscriptMessage[];
  /** The sessions shown last, newest first, whose transcripts stay drawn. */
  retainedSessionIds: string[];
  dismissedAssistantErrorMessages: Record<string, true>;

  providers: ProviderRow[];
  /** The models of each provider, by its id. */
  providerModels: Record<string, ModelInfo[]>;
  plugins: PluginRecord[];
  pluginThemes: PluginTheme[];
  pluginViews: PluginViewDescriptor[];
  /** Newest first. */
  notifications: NotificationRecord[];
  unreadNotificationCount: number;

  page: Page;
  settingsTab: string;
  settingsAnchor: TextKey | null;
  /** Raised by every request for a tab, so that the same one can be asked for again. */
  settingsTabNonce: number;
  navStack: NavEntry[];
  navIndex: number;
  toasts: Toast[];

  workPanelOpen: boolean;
  workPanelTabs: WorkPanelTab[];
  activeWorkPanelTabId: string | null;
  /** The tab that the user has opened last, and not the agent, until its window comes forward. */
  openedWorkPanelTabId: string | null;
  workPanelFileRequest: WorkPanelFileRequest | null;
  /** The panel's width in pixels, the same for all sessions. */
  workPanelWidth: number;

  /** The error that the chat shows. */
  error: string | null;
  errorCode: string | null;
  errorRetriable: boolean | null;
}
