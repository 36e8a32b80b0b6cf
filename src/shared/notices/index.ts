import type { AgentEvent } from '#shared/chat';
import type { NotificationRecord } from '#shared/host';
import { legibleName } from '#shared/legible';
import { contributedToolTitle, type ToolOwner } from '#shared/plugins';
import { isDefaultSessionTitle } from '#shared/sessions';
import type { Texts } from '#shared/texts';
import { trimmed } from '#shared/values';
import { notificationKind } from './kinds.ts';

export { latestSessionOutcomes, notificationKind, type SessionOutcome } from './kinds.ts';

/** The system's notification of a session that the user does not look at. */
export interface Notice {
  title: string;
  body: string;
}

type Words = Pick<Texts, 'text' | 'find'>;

/** A title as it is shown: what nobody has named yet is called so in the language of today. */
export const shownTitle = ({ text }: Pick<Texts, 'text'>, title = ''): string =>
  isDefaultSessionTitle(title) ? text('chat.untitledTask') : legibleName(title.trim());

/** Why a task has failed, by its code; nothing for a code that users can't know. */
export const failureText = ({ find }: Pick<Texts, 'find'>, code: string): string | undefined =>
  find(`notifications.failedBody.${code}`) ?? find(`errors.${code}`);

/** Tells that a task has ended, by its entry in the inbox. */
export function endNotice(
  { text, find }: Words,
  entry: Pick<NotificationRecord, 'kind' | 'sessionTitle'> & { errorCode?: string | null },
): Notice {
  const { titleKey, bodyKey } = notificationKind(entry);
  const { errorCode: code } = entry;
  const reason = code && (failureText({ find }, code) ?? find(`${bodyKey}WithCode`, { code }));
  return {
    title: text(titleKey, { sessionTitle: shownTitle({ text }, entry.sessionTitle) }),
    body: reason || text(bodyKey),
  };
}

/**
 * Tells that the agent waits for the user; nothing for an event after which it does not. A tool of one
 * of the `plugins` is called by the plugin's name.
 */
export function questionNotice(
  { text }: Pick<Texts, 'text'>,
  event: AgentEvent,
  title: string | undefined,
  plugins: readonly ToolOwner[] = [],
): Notice | undefined {
  const sessionTitle = shownTitle({ text }, title);
  switch (event.type) {
    case 'asktool_request':
      return {
        title: text('notifications.askTitle', { sessionTitle }),
        body:
          trimmed(event.request.questions[0]?.question) ?? text('notifications.askBodyFallback'),
      };
    case 'tool_permission_request': {
      const name = event.request.toolName || 'tool';
      const toolName = contributedToolTitle(name, plugins) ?? name;
      return {
        title: text('notifications.permissionTitle', { sessionTitle }),
        body: text('notifications.permissionBody', { toolName }),
      };
    }
    case 'planning_state':
      if (event.state !== 'awaiting_approval') return undefined;
      return {
        title: text('notifications.planApprovalTitle', { sessionTitle }),
        body: text('notifications.planApprovalBody'),
      };
    default:
      return undefined;
  }
}

/** The same question has the same name, however often it is told. */
export function questionId(event: AgentEvent): string | undefined {
  if (event.type === 'planning_state') return event.proposalId;
  const isRequest = event.type === 'asktool_request' || event.type === 'tool_permission_request';
  return isRequest ? event.request.requestId : undefined;
}
