import { reopenSidebar, runMenuCommand, showErrorToast, useWindowState } from '#renderer/commands';
import { composerCommands, isDictating } from '#renderer/composer';
import { api, translator } from '#renderer/foundation';
import {
  type AppState,
  browserTab,
  changeTogether,
  draftKey,
  findSession,
  getDraft,
  isEmptyDraft,
  rescueDraft,
  type SessionRow,
  useAppStore,
} from '#renderer/store';
import type { NotificationRecord } from '#shared/host';
import type { SessionPushes, SettingsPushes } from '#shared/ipc';
import { DEFAULT_NETWORK_POLICY } from '#shared/network';
import { endNotice } from '#shared/notices';
import type { AppSettings } from '#shared/settings';
import { followBackEnds } from './back-ends.ts';
import { receivePrompt, receiveStatus } from './extensions.ts';
import { acknowledgeOnReturn } from './return.ts';
import { syncTray } from './tray-sync.ts';

const store = useAppStore.getState;

/** Tells the system of a task that has ended; the main process knows whether the user looks. */
function announceTask(notification: NotificationRecord): void {
  if (!store().receiveNotification(notification)) return;
  const { id, sessionId, createdAt } = notification;
  const notice = endNotice({ text: translator.t, find: translator.find }, notification);
  const native = { id, sessionId, kind: 'task', createdAt, ...notice } as const;
  api.showNativeNotification(native).catch(() => {});
}

/** The reasons for which a session is named in which somebody else works, not the user. */
const OTHERS_AT_WORK: ReadonlySet<string> = new Set([
  'mcp.session',
  'mcp.prompt',
  'remote.session.created',
]);

/** In the composer, aloud, or in another field, such as for an answer or a setting. */
function isWriting(): boolean {
  const { activeElement: field } = document;
  const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  const draft = getDraft(draftKey(store().activeSessionId));
  return !isEmptyDraft(draft) || isDictating() || (isField && field.value !== '');
}

/**
 * Whoever writes is left where they are: the rest of the sentence would go into another session.
 * Those who work elsewhere are not taken to a session that another desktop has made.
 */
function mayFollowTo(sessionId: string, reason: string): boolean {
  if (!OTHERS_AT_WORK.has(reason)) return true;
  if (isWriting()) return false;
  if (reason !== 'remote.session.created') return true;
  const { machine } = findSession(store(), store().activeSessionId) ?? {};
  return machine !== undefined && findSession(store(), sessionId)?.machine === machine;
}

/**
 * The session on screen, once it went from the list with its machine or was deleted there, or was
 * deleted here while somebody dictates.
 */
let gone: SessionRow | undefined;

/** Shows a new task in place of it. Nobody is taken out of the settings for that. */
async function leaveGone(): Promise<void> {
  const { activeSessionId, selectingSessionId, page, clearProject, leaveDeletedSession } = store();
  if (!gone || findSession(store(), gone.id)) return;
  const isLookedAt = page === 'chat' && !selectingSessionId && gone.id === activeSessionId;
  if (!isLookedAt || isDictating()) return;
  if (gone.machine === undefined) return leaveDeletedSession(gone.id);
  rescueDraft(draftKey(activeSessionId));
  await clearProject();
}

async function followSessions(change: Partial<SessionPushes['sessionsChanged']>): Promise<void> {
  const { reason = '', projectPath, selectSessionId, byAgent } = change;
  // This change follows every turn, so several of them share one reading.
  if (reason === 'session.collaboration') {
    return store().refreshSessionsSoon(change.sessionId);
  }
  const isImport = reason.startsWith('plugin.session.import');
  const shown = findSession(store(), store().activeSessionId);
  await store().refreshSessions({ revealProjects: isImport });
  if (shown && !findSession(store(), shown.id)) {
    const isOurs = shown.machine === undefined && shown.source !== 'wexa-native';
    if (shown.machine !== undefined || (isOurs && isDictating())) gone = shown;
    else if (isOurs) await store().leaveDeletedSession(shown.id);
  }
  await leaveGone();
  if (reason === 'remote.resync') await store().rereadRemoteSessions();
  if (selectSessionId && !mayFollowTo(selectSessionId, reason)) {
    if (projectPath) store().restoreProjects([projectPath]);
    return;
  }
  if (byAgent && isWriting()) {
    if (projectPath) store().restoreProjects([projectPath]);
    return store().stayInProject();
  }
  if (projectPath) await store().openProjectPath(projectPath);
  else if (projectPath === null && !selectSessionId) await store().clearProject();
  if (selectSessionId) await store().selectSession(selectSessionId);
}

/** An endpoint of the user's own was reached without encryption. They are told once. */
function warnOfInsecureEndpoint(): void {
  const { t } = translator;
  const notice = `${t('settings.networkInsecureNoticeTitle')} — ${t('settings.networkInsecureNoticeBody')}`;
  store().showToast(notice, { variant: 'warning', duration: 12_000 });
  const acknowledge = ({ networkPolicy }: AppSettings) => ({
    networkPolicy: {
      ...DEFAULT_NETWORK_POLICY,
      ...networkPolicy,
      insecureNoticeAcknowledged: true,
    },
  });
  store()
    .saveSettings(acknowledge)
    .catch(() => {});
}

const ignore = () => {};

/** Plugins bring commands, themes, shortcuts and views. */
function refreshPlugins(): void {
  composerCommands.forget();
  const { ready, refreshPluginThemes, refreshPlugins: refresh, refreshPluginViews } = store();
  if (!ready) return;
  for (const read of [refreshPluginThemes, refresh, refreshPluginViews]) read().catch(ignore);
}

/** A plugin that was removed takes its views along. One that is only off keeps their places. */
async function followRemoval(pluginId: string): Promise<void> {
  const { plugins } = await api.listPlugins();
  if (!plugins.some(({ id }) => id === pluginId)) store().closePluginTabs(pluginId);
}

/** Somebody else has changed the settings, perhaps to a theme that has come a moment before. */
async function followSettings(): Promise<void> {
  await store().refreshPluginThemes().catch(ignore);
  await store().refreshSettings().catch(ignore);
}

/** Other devices have changed something: the page shows it at once. */
function followArrivals({ categories }: SettingsPushes['configSyncArrived']): void {
  const { refreshProviders, refreshSessions } = store();
  void followSettings();
  if (/application|providers|credentials/.test(categories.join())) refreshProviders().catch(ignore);
  if (categories.includes('projects')) refreshSessions().catch(ignore);
}

/** The plugins that bring providers of models: those come and go with them. */
const providerPlugins = ({ plugins }: AppState) =>
  plugins
    .filter(({ enabled, permissions }) => enabled && permissions?.includes('provider.register'))
    .map(({ id, version }) => `${id} ${version}`)
    .join();

function followProviders(next: AppState, previous: AppState): void {
  if (next.plugins === previous.plugins) return;
  if (providerPlugins(next) !== providerPlugins(previous)) {
    store().refreshProviders().catch(ignore);
  }
}

/** The main process keeps its menu's commands back until the page can run them. */
function followStart(next: AppState, previous: AppState): void {
  if (next.ready && !previous.ready) {
    api.menuRendererReady().catch(ignore);
    refreshPlugins();
  } else if (next.workspace?.path !== previous.workspace?.path) {
    store().refreshPluginViews().catch(ignore);
  }
}

const isListed = (id: string) =>
  store().notifications.some((notification) => notification.id === id);

/** Hears all that the main process tells, until the returned function is called. */
export function wireShellEvents(): () => void {
  const subscriptions = [
    api.onAgentEvent((envelope) => changeTogether(() => store().handleAgentEvent(envelope))),
    api.onAgentQueueChanged((change) => store().applyQueueChanged(change)),
    api.onPlansChanged((change) => store().handlePlansChanged(change)),
    api.onToast((message) => store().showToast(message)),
    followBackEnds(useAppStore),
    api.onNotificationChanged(announceTask),
    api.onSessionsChanged((change) => void followSessions(change).catch(() => {})),
    api.onNotificationActivated(({ id, sessionId }) => {
      const opened = isListed(id) ? store().openNotification(id) : store().selectSession(sessionId);
      opened.catch(showErrorToast);
    }),
    api.onTraySessionActivated((sessionId) => {
      useWindowState.setState({ searchOpen: false });
      if (sessionId) return void store().selectSession(sessionId).catch(showErrorToast);
      store().setPage('chat');
      reopenSidebar();
    }),
    api.onInsecureEndpointNotice(warnOfInsecureEndpoint),
    api.onPluginChanged(({ reason, pluginId }) => {
      refreshPlugins();
      if (reason === 'uninstall' && pluginId) followRemoval(pluginId).catch(ignore);
    }),
    api.onExtensionPrompt(receivePrompt),
    api.onExtensionStatus(receiveStatus),
    api.onConfigSyncArrived((arrival) => followArrivals(arrival)),
    api.onSettingsChanged(() => void followSettings()),
    api.onBrowserState((state) => store().updateBrowserWorkPanelTab(state)),
    api.onBrowserPreview(({ sessionId, path, url }) =>
      store().openWorkPanelTabForSession(sessionId, browserTab(path ?? url)),
    ),
    useAppStore.subscribe(({ page }, before) => {
      if (page !== before.page) leaveGone().catch(ignore);
    }),
    useAppStore.subscribe(followStart),
    useAppStore.subscribe(followProviders),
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
