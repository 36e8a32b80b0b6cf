/*
 * Branches a session, whole or up to one message, and hands the new session to
 * commitForkedSession. Both actions take a navigation intent before they wait and check it
 * afterwards, so a branch becomes the active session only if the user has not gone elsewhere. They
 * share one request step but fail differently: forkSession rejects to its caller, while
 * forkAssistantMessage puts the error of a failed request into the store.
 */
import { api, translator } from '#renderer/foundation';
import type { SessionRecord } from '#shared/chat';
import { messageOf } from '#shared/errors';
import { record, trimmed } from '#shared/values';
import { findSession } from '../rules/session-rows.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { StoreAccess } from '../store-access.ts';
import type { AlignProject } from './alignment.ts';
import type { SessionPersistence } from './persistence.ts';
import type { SessionActions } from './session-actions.ts';
import { untitledTaskTitle } from './titles.ts';

export interface SessionForkOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  alignProject: AlignProject;
  commitForkedSession: SessionPersistence['commitForkedSession'];
}

export function createSessionForks(
  options: SessionForkOptions,
): Pick<SessionActions, 'forkSession' | 'forkAssistantMessage'> {
  const { store, runtime, alignProject, commitForkedSession } = options;

  const fork = async (session: SessionRecord, throughMessageId?: string) => {
    const title = translator.t('nav.branchTitle', {
      title: trimmed(session.title) ?? untitledTaskTitle(),
    });
    // Awaited before the request goes out; if it rejects, no branch is asked for.
    await store.get().settleDeletion(session.id);
    // Without throughMessageId the request names no message to stop at, as forkSession needs it.
    const answer = await api.forkSession(session.id, title, throughMessageId);
    if (!answer.session) throw new Error(translator.t('errors.sessionNotFound'));
    return answer.session;
  };

  /** The reply that is being branched from: a double press makes one branch. */
  let branchedFrom: string | undefined;
  return {
    async forkSession(sessionId) {
      const intent = runtime.beginNavigationIntent();
      const state = store.get();
      if (!sessionId || state.runningSessions[sessionId]) return;
      const session = findSession(state, sessionId);
      if (!session) throw new Error(translator.t('errors.sessionNotFound'));
      // False means the user went elsewhere before anything was made, so no branch is requested.
      // Once one exists, it is committed in any case and merely not activated.
      if (!(await alignProject(session.projectPath, intent))) return;
      const branch = await fork(session);
      commitForkedSession(branch, { activate: runtime.navigationIntentIsCurrent(intent) });
    },
    async forkAssistantMessage(messageId) {
      if (branchedFrom === messageId) return;
      const intent = runtime.beginNavigationIntent();
      const state = store.get();
      const session = findSession(state, state.activeSessionId);
      const isReply = state.messages.some(
        ({ id, role }) => id === messageId && role === 'assistant',
      );
      if (!session || state.selectingSessionId || !isReply) return;
      // Nothing is awaited between the check at the top and this line, so a second press on the
      // same reply finds the mark. The finally block clears it, and the reply can be branched
      // again later.
      branchedFrom = messageId;
      try {
        const branch = await fork(session, messageId);
        const activate = runtime.navigationIntentIsCurrent(intent);
        commitForkedSession(branch, { activate, clearError: true });
      } catch (error) {
        // A thrown value can be anything, so only a string code is kept; null otherwise replaces
        // the code of an earlier error.
        const code = record(error)?.code;
        store.set({
          error: messageOf(error),
          errorCode: typeof code === 'string' ? code : null,
        });
      } finally {
        branchedFrom = undefined;
      }
    },
  };
}
