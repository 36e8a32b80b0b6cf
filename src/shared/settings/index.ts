import type { PermissionMode, SessionMode, SessionThinkingLevel } from '#shared/chat';
import type { CommandShellId } from '#shared/shells';

/**
 * The user's settings, one object that host-core keeps. A write names the members to change and
 * leaves the rest. Members that an area adds stand here with the others.
 */
export interface AppSettings {
  /** A locale, or "auto" for the system's. */
  language?: string;
  /** "light", "dark", "system", or the id of a plugin's theme. */
  theme?: string;
  palette?: string;
  keybindings?: Record<string, string | null>;
  developerMode?: boolean;
  preventScreenSleep?: boolean;
  keepAwakeWhileRunning?: boolean;
  updatePreference?: 'automatic' | 'manual';
  lastNotifiedUpdateVersion?: string;
  networkProxy?: NetworkProxySettings;
  networkPolicy?: NetworkPolicy;
  defaultCommandShell?: CommandShellId;
  infiniteProviderRetry?: boolean;
  onboardingDismissed?: boolean;
  defaultProviderId?: string;
  defaultModelId?: string;
  defaultMode?: SessionMode;
  defaultThinkingLevel?: SessionThinkingLevel;
  defaultPermissionMode?: PermissionMode;
  promptEnhancementProviderId?: string;
  promptEnhancementModelId?: string;
  promptEnhancementThinkingLevel?: SessionThinkingLevel;
  promptEnhancementCustomTemplate?: string;
  promptEnhancementUserTemplate?: string;
}

export interface NetworkProxySettings {
  mode: 'system' | 'direct' | 'custom';
  url?: string;
  bypass?: string;
}

export interface NetworkPolicy {
  mode: 'strict' | 'relaxed';
  insecureNoticeAcknowledged?: boolean;
}
