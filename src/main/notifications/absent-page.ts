/*
 * Shows system notifications from the main process when no page exists that could ask for them.
 * Ended tasks and questions of the agent arrive as events, and both become requests to `show`. The
 * state is read afresh at each event, so the listeners stay registered while windows come and go.
 */
import type {
  ApplicationAppearanceState,
  Backends,
  MainEvents,
  MainWindowState,
  ShutdownState,
} from '#main/core';
import { isOpen } from '#main/shell';
import type { NativeNotificationRequest } from '#shared/ipc';
import { resolveLocale } from '#shared/locales';
import { endNotice, questionId, questionNotice } from '#shared/notices';
import { textsIn } from '#shared/translations';

export interface AbsentPageOptions {
  events: Pick<MainEvents, 'agent' | 'notifications'>;
  backends: Backends;
  state: Pick<MainWindowState, 'mainWindow'> &
    Pick<ShutdownState, 'quitting'> &
    Pick<ApplicationAppearanceState, 'updaterLocale'>;
  show(request: NativeNotificationRequest): void;
}

/**
 * Calls the user while there is no page to do so: where a window can't hide, closing it to the tray
 * ends its page, and the sessions go on.
 */
export function speakForAbsentPage({ events, backends, state, show }: AbsentPageOptions): void {
  // While the application quits, a missing window is no reason to call the user.
  const isAbsent = () => !state.quitting && !isOpen(state.mainWindow);
  const texts = () => textsIn(resolveLocale(state.updaterLocale));

  events.notifications.event(({ notification }) => {
    if (!notification || !isAbsent()) return;
    const { id, sessionId, createdAt } = notification;
    show({ id, sessionId, kind: 'task', createdAt, ...endNotice(texts(), notification) });
  });

  events.agent.event(async ({ envelope: { sessionId, event } }) => {
    const id = questionId(event);
    // The try with an empty title spares host-core two calls for events that make no notice.
    if (!id || !isAbsent() || !questionNotice(texts(), event, '')) return;
    const host = backends.getHost();
    // Each call catches its own failure, so a notice can still appear without the title or the
    // plugins.
    const [answer, listed] = await Promise.all([
      host?.call('session.get', { id: sessionId, messageLimit: 1 }).catch(() => undefined),
      host?.call('plugins.list').catch(() => undefined),
    ]);
    const notice = questionNotice(texts(), event, answer?.session?.title, listed?.plugins);
    // A page may have opened during the calls, so absence is checked again.
    if (notice && isAbsent()) show({ id, sessionId, kind: 'interactive', ...notice });
  });
}
