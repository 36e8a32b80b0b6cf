/*
 * Moves the user between pages and sessions, sends the answers to what the agent asks, and keeps
 * the list of toasts. Setting a page adds a step through `withNavEntry`, while going back or
 * forward moves the index along the steps already there and then selects the session or shows the
 * draft. A permission or question leaves its pending list after its answer was sent, not before.
 * Plan answers under way and the toast counter live in this closure, outside the store's state.
 */
import { api, translator } from '#renderer/foundation';
import type { Toast } from '#renderer/kit';
import { cutText, record } from '#shared/values';
import { showFailure } from '../failures.ts';
import { withoutRequests } from '../rules/pending-requests.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { AppState } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { withNavEntry } from './nav-stack.ts';
import type { NavigationActions } from './navigation-actions.ts';
import { showDraft } from './on-screen.ts';

const MAX_TOASTS = 4;
/** A failure may bring all that a server has answered. */
const MAX_TOAST_LENGTH = 1000;
const TOAST_DURATION_MS = 4000;
const ERROR_TOAST_DURATION_MS = 8000;

export interface NavigationSliceOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
}

type PlanResolution = ReturnType<NavigationActions['resolvePlan']>;

export function createNavigationSlice(options: NavigationSliceOptions): NavigationActions {
  const { store, runtime } = options;
  const planResolutionRequests = new Map<string, PlanResolution>();
  let toastCount = 0;

  /**
   * Sends an answer. A request whose answer got lost can be answered again, as long as the agent
   * waits for it.
   */
  async function answerFirst<Key extends 'pendingPermissions' | 'pendingAsks'>(
    key: Key,
    sessionId: string,
    requestId: string,
    send: () => Promise<unknown>,
  ): Promise<void> {
    // Anything but the head of the session's list ends here, without a request and without an
    // error. That also covers a second click after the first answer has dropped the request.
    if (store.get()[key][sessionId]?.[0]?.requestId !== requestId) return;
    const drop = () =>
      store.set((state) => ({
        [key]: withoutRequests<{ requestId: string }>(
          state[key],
          sessionId,
          (request) => request.requestId === requestId,
        ),
      }));
    try {
      await send();
      drop();
    } catch (error) {
      // With NOT_FOUND nobody waits for the answer any more, so the request must go or it would
      // block those behind it. Any other failure keeps it for another try. The caller gets the
      // error in both cases.
      if (record(error)?.code === 'NOT_FOUND') drop();
      throw error;
    }
  }

  /** Goes one step along the way that the user came. */
  function move(step: 1 | -1): void {
    const navigationIntent = runtime.beginNavigationIntent();
    const { navStack, navIndex, selectSession } = store.get();
    const entry = navStack[navIndex + step];
    if (!entry) return;
    store.set({ navIndex: navIndex + step, page: entry.page });
    if (entry.page !== 'chat') return;
    if (entry.sessionId) {
      // The index has already moved to this entry. Recording the session as a new step would cut
      // off the way forward.
      const options = { record: false, navigationIntent };
      selectSession(entry.sessionId, options).catch((error) => showFailure(store, error));
    } else showDraft(runtime.transcripts);
  }

  async function sendPlanResolution(
    request: Parameters<NavigationActions['resolvePlan']>[0],
  ): PlanResolution {
    const { sessionId } = request;
    try {
      const answer = await api.resolvePlan(request);
      const { state, proposal, action } = answer;
      store
        .get()
        .handlePlansChanged({ sessionId, state, proposal, proposalId: proposal.id, action });
      return answer;
    } catch (error) {
      // The plan is read again before the error goes on, so the caller finds the pending plan
      // already brought up to date.
      const isTooLate = record(error)?.code === 'PLAN_APPROVAL_TIMEOUT';
      if (isTooLate) await store.get().restorePendingPlan(sessionId);
      throw error;
    }
  }

  const actions: NavigationActions = {
    setPage(page, { record: isRecorded = true } = {}) {
      runtime.beginNavigationIntent();
      store.set((state: AppState) => {
        // A chat without an active session is recorded without the `sessionId` key, and `move`
        // shows the draft for such an entry.
        const sessionId = page === 'chat' ? state.activeSessionId : undefined;
        const entry = { page, ...(sessionId && { sessionId }) };
        return { page, ...(isRecorded && withNavEntry(state, entry)) };
      });
    },
    setSettingsTab(settingsTab) {
      actions.setPage('settings');
      // The count goes up even when the tab stays the same, so asking again for an open tab still
      // changes the state.
      store.set(({ settingsTabNonce }) => ({
        settingsTab,
        settingsTabNonce: settingsTabNonce + 1,
      }));
    },
    setSettingsAnchor: (settingsAnchor) => store.set({ settingsAnchor }),
    canNavBack: () => store.get().navIndex > 0,
    canNavForward: () => store.get().navIndex < store.get().navStack.length - 1,
    navBack: () => move(-1),
    navForward: () => move(1),

    dismissAssistantErrorMessage(messageId) {
      if (!messageId) return;
      store.set(({ dismissedAssistantErrorMessages }) => ({
        dismissedAssistantErrorMessages: { ...dismissedAssistantErrorMessages, [messageId]: true },
      }));
    },

    resolvePermission: (sessionId, requestId, decision) =>
      answerFirst('pendingPermissions', sessionId, requestId, () =>
        api.resolvePermission({ requestId, decision }),
      ),
    resolveAsk: (sessionId, answer) =>
      answerFirst('pendingAsks', sessionId, answer.requestId, () => api.resolveAskTool(answer)),
    async resolvePlan(request) {
      const { proposalId, sessionId } = request;
      // A second call for the same proposal waits for the first answer instead of sending another.
      // There is no await between this look and the `set` below, so two calls cannot both get
      // through.
      const underWay = planResolutionRequests.get(proposalId);
      if (underWay) return underWay;
      const pending = store.get().pendingPlans[sessionId];
      if (pending?.status !== 'pending' || pending.id !== proposalId) {
        throw new Error(translator.t('errors.planApprovalUnavailable'));
      }
      const resolution = sendPlanResolution(request);
      planResolutionRequests.set(proposalId, resolution);
      try {
        return await resolution;
      } finally {
        // Runs after a failure too: a plan that is still pending can then be resolved again.
        planResolutionRequests.delete(proposalId);
      }
    },

    showToast(text, { variant = 'info', duration, action } = {}) {
      // Cut before the comparison below, so that two long texts with the same beginning count as
      // one message.
      const message = cutText(text, MAX_TOAST_LENGTH);
      const usual = variant === 'error' ? ERROR_TOAST_DURATION_MS : TOAST_DURATION_MS;
      toastCount += 1;
      const toast: Toast = {
        id: toastCount,
        message,
        variant,
        duration: duration ?? usual,
        ...(action && { action }),
      };
      const saysTheSame = (other: Toast) => other.message === message && other.variant === variant;
      // A repeated toast moves to the end with a new id and starts afresh; beyond four, the oldest
      // fall out.
      store.set(({ toasts }) => ({
        toasts: [...toasts.filter((other) => !saysTheSame(other)), toast].slice(-MAX_TOASTS),
      }));
    },
    dismissToast: (id) =>
      store.set(({ toasts }) => ({ toasts: toasts.filter((toast) => toast.id !== id) })),
  };
  return actions;
}
