/*
 * Connects the inbox in host-core, the page and the notifications of the system. Requests to show
 * something, from the page or from `speakForAbsentPage`, pass through `showNative`, which checks
 * them and records what appears. Changes to the inbox go to host-core first; once it agrees, the
 * matching notifications leave the screen and an event is sent. Tasks and questions are recorded
 * apart, since tasks go when they are read and questions when the agent goes on.
 */
import type { Backends, IpcRegistrar, MainWindowState, SendToRenderer } from '#main/core';
import { bringForward, isOpen } from '#main/shell';
import type { Notifications } from '#platform';
import type { NativeNotificationRequest } from '#shared/ipc';
import { trimmed } from '#shared/values';
import { type AbsentPageOptions, speakForAbsentPage } from './absent-page.ts';
import { shouldShowNativeNotification } from './attention.ts';
import { ShownNotifications } from './shown-notifications.ts';

export interface NotificationIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  state: AbsentPageOptions['state'] & Pick<MainWindowState, 'notificationViewingSessionId'>;
  notifications: Notifications;
  events: AbsentPageOptions['events'];
  sendToRenderer: SendToRenderer;
  /** Opens the main window if need be. True when it is in front, and its page listens. */
  showPage(): Promise<boolean>;
}

const MAX_TITLE_LENGTH = 100;
const MAX_BODY_LENGTH = 240;

/** Takes questions off the screen once the agent goes on, whoever has answered them. */
function withdrawAnswered(
  events: Pick<NotificationIpcOptions['events'], 'agent'>,
  questions: ShownNotifications,
): void {
  /** The questions by the tool calls that wait for them. */
  const waiting = new Map<string, string>();
  // A request for permission or an answer links its tool call to its id; the next update or end of
  // that call then finds the question to withdraw.
  events.agent.event(({ envelope: { event } }) => {
    if (event.type === 'tool_permission_request' || event.type === 'asktool_request') {
      waiting.set(event.request.toolCallId, event.request.requestId);
    } else if (event.type === 'tool_update' || event.type === 'tool_end') {
      const question = waiting.get(event.toolCallId);
      // Works also when nothing is on the screen yet: the id is remembered, so a notification that
      // still waits for its title is refused afterwards.
      if (question) questions.dismiss(question);
      waiting.delete(event.toolCallId);
    } else if (event.type === 'planning_state' && event.state !== 'awaiting_approval') {
      if (event.proposalId) questions.dismiss(event.proposalId);
    }
  });
}

/** Registers the requests about the inbox, and keeps the system's notifications in step with it. */
export function registerNotificationIpc(options: NotificationIpcOptions): void {
  const { registrar, backends, state, notifications, events, sendToRenderer } = options;
  const taskNativeNotifications = new ShownNotifications();
  const interactiveNativeNotifications = new ShownNotifications();

  async function activate(id: string, sessionId: string): Promise<void> {
    // With an open window the page can be told right away. Otherwise one has to be opened first;
    // if that fails, nobody would hear the message, and it is not sent.
    if (isOpen(state.mainWindow)) bringForward(state.mainWindow);
    else if (!(await options.showPage().catch(() => false))) return;
    sendToRenderer('notificationActivated', { id, sessionId });
  }

  // Answers whether a notification was handed to the system. Requests are cut and checked here, as
  // ids or titles may be blank.
  function showNative(request: NativeNotificationRequest): boolean {
    if (!notifications.isSupported) return false;
    const id = trimmed(request.id);
    const sessionId = trimmed(request.sessionId);
    const title = trimmed(request.title)?.slice(0, MAX_TITLE_LENGTH);
    const body = trimmed(request.body)?.slice(0, MAX_BODY_LENGTH) ?? '';
    // Whatever is not "interactive" is treated as a task.
    const kind = request.kind === 'interactive' ? 'interactive' : 'task';
    if (!id || !sessionId || !title) return false;
    if (!shouldShowNativeNotification(state, { kind, sessionId })) return false;
    const shown = kind === 'task' ? taskNativeNotifications : interactiveNativeNotifications;
    // A missing time is parsed from an empty text and gives NaN, which never compares as older
    // than the last dismissal.
    if (!shown.isNews(id, Date.parse(request.createdAt ?? ''))) return false;

    const notification = notifications.show({ title, body });
    notification.onClick(() => void activate(id, sessionId));
    // Recorded only after `show` has returned, so an id whose notification throws stays free for
    // another attempt.
    shown.follow(id, notification);
    return true;
  }
  // Its requests pass the same checks as those of the page, so one id can't appear twice when both
  // ask.
  speakForAbsentPage({ events, backends, state, show: showNative });
  withdrawAnswered(events, interactiveNativeNotifications);

  /** Everything that was in the inbox when the user asked; not what came while host-core worked. */
  async function dismissAll(method: 'notification.markAllRead' | 'notification.clear') {
    const askedAt = Date.now();
    const answer = await backends.host().call(method);
    // An answer of `ok: false` leaves the screen as it is. If the call itself fails, the event
    // below is not sent either.
    if (answer.ok !== false) taskNativeNotifications.dismissAll(askedAt);
    // Carries no notification: it says that the inbox changed, and `speakForAbsentPage` passes
    // over it.
    events.notifications.emit({});
    return answer;
  }

  registrar.handle('notificationList', (query) =>
    backends.host().call('notification.list', query ?? {}),
  );
  registrar.handle('notificationMarkRead', async (request) => {
    const answer = await backends.host().call('notification.markRead', request);
    const id = trimmed(request?.id);
    // Dismissed even if it was never shown, which keeps a late request for the same id from
    // appearing.
    if (id && answer.ok !== false) taskNativeNotifications.dismiss(id);
    events.notifications.emit({});
    return answer;
  });
  registrar.handle('notificationMarkAllRead', () => dismissAll('notification.markAllRead'));
  registrar.handle('notificationClear', () => dismissAll('notification.clear'));
  registrar.handle('notificationSetViewingSession', (request) => {
    // A blank or missing id becomes null, which matches no session, so no question is held back
    // for it.
    state.notificationViewingSessionId = trimmed(request?.sessionId) ?? null;
    return { ok: true };
  });
  registrar.handle('notificationShowNative', (request) => ({ shown: showNative(request) }));
}
