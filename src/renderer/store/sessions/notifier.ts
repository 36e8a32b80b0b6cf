import { api, translator } from '#renderer/foundation';
import { trimmed } from '#shared/values';
import type { StoreAccess } from '../store-access.ts';
import { displayTitle } from './titles.ts';

type PromptKind = 'ask' | 'permission' | 'plan';

interface PromptDetail {
  question?: string;
  toolName?: string;
}

/** Tells the user, who may be elsewhere, that a session waits for an answer. */
export type NotifyInteractivePrompt = (
  sessionId: string,
  kind: PromptKind,
  detail?: PromptDetail,
) => void;

function textsOf(kind: PromptKind, sessionTitle: string, { question, toolName }: PromptDetail) {
  const { t } = translator;
  switch (kind) {
    case 'ask':
      return {
        title: t('notifications.askTitle', { sessionTitle }),
        body: trimmed(question) ?? t('notifications.askBodyFallback'),
      };
    case 'permission':
      return {
        title: t('notifications.permissionTitle', { sessionTitle }),
        body: t('notifications.permissionBody', { toolName: toolName || 'tool' }),
      };
    case 'plan':
      return {
        title: t('notifications.planApprovalTitle', { sessionTitle }),
        body: t('notifications.planApprovalBody'),
      };
  }
}

export function createInteractivePromptNotifier({
  get,
}: Pick<StoreAccess, 'get'>): NotifyInteractivePrompt {
  return (sessionId, kind, detail = {}) => {
    const session = get().sessions.find(({ id }) => id === sessionId);
    const texts = textsOf(kind, displayTitle(session?.title), detail);
    const request = { id: crypto.randomUUID(), sessionId, kind: 'interactive' as const, ...texts };
    // Where the system shows none, the session's card is all there is.
    api.showNativeNotification(request).catch(() => {});
  };
}
