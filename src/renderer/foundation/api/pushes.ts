/*
 * Lets pages hear what the main process sends. Each subscription runs through `listen`, which
 * finds the channel for a push key and returns the function that ends the subscription. `push` and
 * `optionalPush` cover payloads handed over whole; the members written out by hand unwrap, filter
 * or reshape the payload first, so that callbacks get just the value they need.
 */
import { normalizePlanChange } from '#shared/host';
import { IPC, type PushContract, type PushKey } from '#shared/ipc';
import { windowBridge } from '../bridge.ts';

type PlainOn = (channel: string, listener: (payload: unknown) => void) => () => void;

/** Ends a subscription. */
type Unsubscribe = () => void;

function listen<Key extends PushKey>(
  key: Key,
  listener: (payload: PushContract[Key]) => void,
): Unsubscribe {
  const bridge = windowBridge();
  // Without a bridge there is nothing to hear. Unlike `invoke`, which throws then, this returns a
  // function that does nothing, so callers can clean up without a check.
  if (!bridge?.on) return () => {};
  return (bridge.on as PlainOn)(IPC.event[key], listener as (payload: unknown) => void);
}

/** A push whose payload is passed on as it is. */
const push =
  <Key extends PushKey>(key: Key) =>
  (callback: (payload: PushContract[Key]) => void) =>
    listen(key, callback);

/** A push whose payload may be missing. */
const optionalPush =
  <Key extends PushKey>(key: Key) =>
  (callback: (payload: Partial<PushContract[Key]>) => void) =>
    listen(key, (payload) => callback(payload ?? {}));

export const subscriptions = {
  onTraySessionActivated: (callback: (sessionId: string | null) => void) =>
    listen('traySessionActivated', ({ sessionId }) => {
      // Null is a value of its own here and is passed on. An empty string, a missing id or any
      // other type is dropped without calling back.
      if (sessionId === null || (typeof sessionId === 'string' && sessionId)) callback(sessionId);
    }),
  onWindowMaximized: push('windowMaximized'),
  onWindowFullScreen: push('windowFullScreen'),
  onWorkPanelResize: push('windowWorkPanelResize'),
  onMenuCommand: (callback: (command: PushContract['menuCommand']['command']) => void) =>
    listen('menuCommand', ({ command }) => callback(command)),
  onBrowserState: push('browserState'),
  onBrowserPreview: push('browserPreview'),
  onAgentEvent: push('agentMessage'),
  onAgentQueueChanged: push('agentQueueChanged'),
  // The change is normalised before the callback sees it, and the callback's type follows whatever
  // `normalizePlanChange` returns.
  onPlansChanged: (callback: (change: ReturnType<typeof normalizePlanChange>) => void) =>
    listen('plansChanged', (change) => callback(normalizePlanChange(change))),
  onOauthLogin: push('providersOauth'),
  onMcpOAuth: push('mcpOauth'),
  onExtensionPrompt: push('extensionsUiPrompt'),
  onExtensionStatus: push('extensionsStatus'),
  onToast: (callback: (message: string) => void) =>
    listen('toast', ({ message }) => callback(message)),
  onInsecureEndpointNotice: push('insecureEndpointNotice'),
  onHostStatus: push('hostStatus'),
  onStorageStatus: push('storageStatus'),
  onNotificationChanged: (
    callback: (notification: PushContract['notificationChanged']['notification']) => void,
  ) => listen('notificationChanged', ({ notification }) => callback(notification)),
  onSessionsChanged: optionalPush('sessionsChanged'),
  onNotificationActivated: push('notificationActivated'),
  onUpdateState: push('updatesState'),
  onPluginInstallProgress: push('pluginInstallProgress'),
  onPluginViewLost: push('pluginViewLost'),
  onPluginChanged: optionalPush('pluginChanged'),
  onSettingsChanged: optionalPush('settingsChanged'),
  onConfigSyncChanged: push('configSyncChanged'),
  onConfigSyncProgress: push('configSyncProgress'),
  onConfigSyncArrived: push('configSyncArrived'),
  onVoiceStateChanged: push('voiceStateChanged'),
  onCloneProgress: push('projectCloneProgress'),
  // The extra arrow keeps the payload away from the callback, which is declared to take nothing.
  onPluginLauncherShown: (callback: () => void) => listen('pluginLauncherShown', () => callback()),
};
