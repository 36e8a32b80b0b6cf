import type { PermissionDecision, TranscriptMessage } from '#shared/chat';
import type { RequestAnswer, RequestArgs } from '#shared/ipc';

export type Page = 'chat' | 'settings' | 'plugins' | 'scheduled' | 'pulls';

/** One step of the way back and forward. */
export interface NavEntry {
  page: Page;
  /** Only for the chat; absent for a draft. */
  sessionId?: string;
}

export type ToastVariant = 'info' | 'success' | 'warning' | 'error';

export interface Toast {
  id: number;
  message: string;
  variant: ToastVariant;
  /** In milliseconds; 0 stays until it is closed. */
  duration: number;
}

export interface NavigationActions {
  setPage(page: Page, options?: { record?: boolean }): void;
  setSettingsTab(tab: string): void;
  setSettingsAnchor(anchor: string | null): void;
  canNavBack(): boolean;
  canNavForward(): boolean;
  navBack(): void;
  navForward(): void;
  dismissAssistantErrorMessage(messageId: string): void;
  /** Only the oldest request of a session can be answered, here and in the next. */
  resolvePermission(
    sessionId: string,
    requestId: string,
    decision: PermissionDecision,
  ): Promise<void>;
  resolveAsk(sessionId: string, answer: RequestArgs<'askToolResolve'>[0]): Promise<void>;
  resolvePlan(request: RequestArgs<'plansResolve'>[0]): Promise<RequestAnswer<'plansResolve'>>;
  showToast(message: string, options?: { variant?: ToastVariant; duration?: number }): void;
  dismissToast(id: number): void;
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

export interface TranscriptNavigationActions {
  returnToLatestTranscript(sessionId: string): void;
  navigateTranscript(request: Omit<TranscriptFocus, 'requestId'>): Promise<void>;
  loadTranscriptPage(sessionId: string, direction: 'before' | 'after'): Promise<void>;
}
