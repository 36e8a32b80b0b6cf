import { api, translator } from '#renderer/foundation';
import type { AgentEvent } from '#shared/chat';
import { questionId, questionNotice } from '#shared/notices';
import type { StoreAccess } from '../store-access.ts';

/** Tells the user, who may be elsewhere, that a session waits for an answer. */
export type NotifyInteractivePrompt = (sessionId: string, event: AgentEvent) => void;

export function createInteractivePromptNotifier({
  get,
}: Pick<StoreAccess, 'get'>): NotifyInteractivePrompt {
  return (sessionId, event) => {
    const { sessions, plugins } = get();
    const session = sessions.find(({ id }) => id === sessionId);
    const notice = questionNotice({ text: translator.t }, event, session?.title, plugins);
    if (!notice) return;
    const id = questionId(event) ?? crypto.randomUUID();
    // A system without notifications leaves it to the session's card.
    api.showNativeNotification({ id, sessionId, kind: 'interactive', ...notice }).catch(() => {});
  };
}
