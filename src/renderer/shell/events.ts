import { runMenuCommand, showError, useWindowState } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { NotificationRecord } from '#shared/host';
import type { SessionPushes } from '#shared/ipc';
import { followBackEnds } from './back-ends.ts';
import { acknowledgeOnReturn } from './return.ts';
import { syncTray } from './tray-sync.ts';

const store = useAppStore.getState;

/** Tells the system of a task that has ended; the main process knows whether the user looks. */
function announceTask(notification: NotificationRecord): void {
  if (!store().receiveNotification(notification)) return;
  const { id, sessionId, kind, sessionTitle = '', errorCode: code, createdAt } = notification;
  const { t } = translator;
  const hasFailed = kind === 'task.failed';
  const title = t(hasFailed ? 'notifications.failedTitle' : 'notifications.completedTitle', {
    sessionTitle,
  });
  const failure = code
    ? t('notifications.failedBodyWithCode', { code })
    : t('notifications.failedBody');
  const body = hasFailed ? failure : t('notifications.completedBody');
  const native = { id, sessionId, kind: 'task', title, body, createdAt } as const;
  api.showNativeNotification(native).catch(() => {});
}

async function followSessions(change: Partial<SessionPushes['sessionsChanged']>): Promise<void> {
  const { reason = '', projectPath, selectSessionId } = change;
  const isImport = reason.startsWith('plugin.session.import');
  await store().refreshSessions({ revealImportedProjects: isImport });
  if (projectPath) await store().openProjectPath(projectPath);
  else if (projectPath === null && !selectSessionId) await store().clearProject();
  if (selectSessionId) await store().selectSession(selectSessionId);
}

const isListed = (id: string) =>
  store().notifications.some((notification) => notification.id === id);

/** Hears all that the main process tells, until the returned function is called. */
export function followMainProcess(): () => void {
  const subscriptions = [
    api.onAgentEvent((envelope) => store().handleAgentEvent(envelope)),
    api.onAgentQueueChanged((change) => store().applyQueueChanged(change)),
    api.onPlansChanged((change) => store().handlePlansChanged(change)),
    api.onToast((message) => store().showToast(message)),
    followBackEnds(useAppStore),
    api.onNotificationChanged(announceTask),
    api.onSessionsChanged((change) => void followSessions(change).catch(() => {})),
    api.onNotificationActivated(({ id, sessionId }) => {
      const opened = isListed(id) ? store().openNotification(id) : store().selectSession(sessionId);
      opened.catch(showError);
    }),
    api.onTraySessionActivated((sessionId) => {
      if (sessionId) store().selectSession(sessionId).catch(showError);
      else useWindowState.setState({ sidebarCollapsed: false });
    }),
    syncTray(useAppStore),
    acknowledgeOnReturn(useAppStore),
    api.onMenuCommand((command) => void runMenuCommand(command)),
    api.onWindowFullScreen(({ fullScreen }) => {
      document.documentElement.dataset.fullscreen = String(fullScreen);
    }),
    // The main process tells of nothing in the session that the user looks at.
    useAppStore.subscribe((next, previous) => {
      const viewed = ({ page, activeSessionId }: typeof next) =>
        (page === 'chat' && activeSessionId) || null;
      if (viewed(next) === viewed(previous)) return;
      api.setNotificationViewingSession(viewed(next)).catch(() => {});
      if (next.activeSessionId) void next.refreshQueuedPrompts(next.activeSessionId);
    }),
  ];
  return () => {
    for (const end of subscriptions) end();
  };
}
