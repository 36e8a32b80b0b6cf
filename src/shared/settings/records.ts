import type { PermissionMode, SessionMode, SessionThinkingLevel } from '#shared/chat';
import type { ImageGenerationBinding } from '#shared/models';
import type { NetworkPolicy, NetworkProxySettings } from '#shared/network';
import type { CommandShellId } from '#shared/shells';
import type { SpeechSettings } from '#shared/speech';

export type { NetworkPolicy, NetworkProxySettings } from '#shared/network';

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
  /** A list of font families; empty for the system's own. */
  fontFamily?: string;
  fontScale?: number;
  /** The size in pixels that older versions kept instead of the scale. */
  fontSize?: number;
  /** Widest line of a conversation, in pixels. */
  chatContentMaxWidth?: number;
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
  enterToSend?: boolean;
  smoothStreaming?: boolean;
  /** Longer texts are pasted as a file; in characters. */
  largePasteThreshold?: number;
  linkOpenTarget?: 'workpanel' | 'external';
  thinkingDisplayMode?: 'detailed' | 'compact';
  contextUsageDisplay?: 'remaining' | 'used';
  onboardingDismissed?: boolean;
  defaultProviderId?: string;
  defaultModelId?: string;
  defaultMode?: SessionMode;
  defaultThinkingLevel?: SessionThinkingLevel;
  defaultPermissionMode?: PermissionMode;
  promptEnhancementProviderId?: string;
  promptEnhancementModelId?: string;
  promptEnhancementThinkingLevel?: SessionThinkingLevel;
  promptEnhancementCustomTemplate?: boolean;
  promptEnhancementUserTemplate?: string;
  /** The image model in use, and all that are on offer. */
  imageGeneration?: ImageGenerationBinding | null;
  imageGenerationModels?: ImageGenerationBinding[];
  /** The catalogue of plugins that is shown. */
  pluginMarketSource?: 'official' | 'github' | 'mirror' | 'custom';
  /** The address of the catalogue for "custom". */
  pluginMarketCustomUrl?: string;
  /** Null in a write that takes them away; never stored so. */
  speech?: SpeechSettings | null;
  /**
   * The microphone, by its place among the system's devices and its name; null for the system's own
   * choice.
   */
  voice?: { deviceId?: string | null; label?: string };
}
