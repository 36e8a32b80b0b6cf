import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { focusComposer } from './focus.ts';

const store = useAppStore.getState;

/** Shows a session, and puts the keyboard where one goes on writing. */
export async function openSession(sessionId: string): Promise<void> {
  await store().selectSession(sessionId);
  if (store().activeSessionId === sessionId) focusComposer();
}

/** Opens a session that may have been deleted since its id was noted. */
export async function openSessionById(sessionId: string): Promise<void> {
  const isListed = store().sessions.some(({ id }) => id === sessionId);
  if (!isListed && !(await api.getSession(sessionId)).session) {
    throw new Error(translator.t('sessionCollaboration.sessionMissing'));
  }
  await openSession(sessionId);
}
