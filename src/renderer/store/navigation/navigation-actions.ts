import type { Toast } from '#renderer/kit';
import type { PermissionDecision } from '#shared/chat';
import type { RequestAnswer, RequestArgs } from '#shared/ipc';
import type { TextKey } from '#shared/texts';
import type { Page } from '../state.ts';

/** The place of a navigation among the others; see `NavigationTokens`. */
export interface NavigationOptions {
  /** Part of an earlier navigation, and overtaken together with it. */
  navigationIntent?: number;
}

export interface NavigationActions {
  setPage(page: Page, options?: { record?: boolean }): void;
  setSettingsTab(tab: string): void;
  setSettingsAnchor(anchor: TextKey | null): void;
  canNavBack(): boolean;
  canNavForward(): boolean;
  navBack(): void;
  navForward(): void;
  dismissAssistantErrorMessage(messageId: string): void;
  /** Answers the oldest request of a session, as the next one does: no other can be answered. */
  resolvePermission(
    sessionId: string,
    requestId: string,
    decision: PermissionDecision,
  ): Promise<void>;
  resolveAsk(sessionId: string, answer: RequestArgs<'askToolResolve'>[0]): Promise<void>;
  resolvePlan(request: RequestArgs<'plansResolve'>[0]): Promise<RequestAnswer<'plansResolve'>>;
  showToast(
    message: string,
    options?: Partial<Pick<Toast, 'variant' | 'duration' | 'action'>>,
  ): void;
  dismissToast(id: number): void;
}
