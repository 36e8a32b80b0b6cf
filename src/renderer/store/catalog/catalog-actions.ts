import type { NotificationRecord } from '#shared/host';

/** The lists that the main process owns. */
export interface CatalogActions {
  refreshProviders(): Promise<void>;
  /** Never fails: a provider keeps the models it had. */
  loadProviderModels(providerId: string): Promise<void>;
  refreshPlugins(): Promise<void>;
  refreshPluginThemes(): Promise<void>;
  refreshPluginViews(): Promise<void>;
  refreshNotifications(): Promise<void>;
  /** False for one that is known, read or cleared already. */
  receiveNotification(notification: NotificationRecord): boolean;
  markNotificationRead(id: string): Promise<void>;
  markAllNotificationsRead(): Promise<void>;
  clearNotifications(): Promise<void>;
  /** Shows the session that it is about. */
  openNotification(id: string): Promise<void>;
  /** The user has seen how the session's last task ended. */
  acknowledgeSessionOutcome(sessionId: string): Promise<void>;
}
