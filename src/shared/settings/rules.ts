import { normalizeMode } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { migrateKeybindingOverrides } from '#shared/keys';
import {
  type Checked,
  normalizeNetworkPolicy,
  normalizeNetworkProxy,
  validateNetworkPolicy,
  validateNetworkProxy,
} from '#shared/network';
import { defaultCommandShellForPlatform, isCommandShellId } from '#shared/shells';
import { validateSpeechSettings } from '#shared/speech';
import { type JsonRecord, record } from '#shared/values';
import { isPaletteId, normalizeChatWidth, resolveFontScale } from './appearance.ts';
import type { AppSettings } from './records.ts';

const DEFAULT_LARGE_PASTE_THRESHOLD = 600;
export const MIN_LARGE_PASTE_THRESHOLD = 1;
export const MAX_LARGE_PASTE_THRESHOLD = 1_000_000;

export function normalizeLargePasteThreshold(value: unknown): number {
  return Number.isInteger(value) &&
    Number(value) >= MIN_LARGE_PASTE_THRESHOLD &&
    Number(value) <= MAX_LARGE_PASTE_THRESHOLD
    ? Number(value)
    : DEFAULT_LARGE_PASTE_THRESHOLD;
}

const commandShell = (value: unknown, platform: string) =>
  isCommandShellId(value) ? value : defaultCommandShellForPlatform(platform);

/** Settings as host-core keeps them, with the members on which the main process acts made sure. */
export function normalizeSettings(settings: unknown, platform: string): AppSettings {
  const stored = record(settings) ?? {};
  return {
    ...stored,
    infiniteProviderRetry: stored.infiniteProviderRetry === true,
    keepAwakeWhileRunning: stored.keepAwakeWhileRunning === true,
    defaultCommandShell: commandShell(stored.defaultCommandShell, platform),
  };
}

/** The same for a page, which acts on other members. */
export function normalizePageSettings(settings: AppSettings, platform: string): AppSettings {
  return {
    ...settings,
    defaultMode: normalizeMode(settings.defaultMode),
    infiniteProviderRetry: settings.infiniteProviderRetry === true,
    defaultCommandShell: commandShell(settings.defaultCommandShell, platform),
    largePasteThreshold: normalizeLargePasteThreshold(settings.largePasteThreshold),
    fontScale: resolveFontScale(settings),
    networkProxy: normalizeNetworkProxy(settings.networkProxy),
    networkPolicy: normalizeNetworkPolicy(settings.networkPolicy),
    keybindings: migrateKeybindingOverrides(settings.keybindings),
  };
}

const isBoolean = (value: unknown) => typeof value === 'boolean';
const isOneOf =
  (...values: unknown[]) =>
  (value: unknown) =>
    values.includes(value);

const isVersionText = (value: unknown) =>
  typeof value === 'string' && value.trim() !== '' && value.length <= 128;

/** An absent member would be left as it is, so null takes the stored settings away. */
const validateSpeech = (value: unknown) => ({
  ok: true as const,
  value: validateSpeechSettings(value) ?? null,
});

/** What becomes of a member in a write. */
interface Rule {
  /** The program that checks it; the other one lets it pass. Both do where neither is named. */
  checkedBy?: 'page' | 'main';
  isValid?: (value: unknown) => boolean;
  /** Answers the form that is stored, or why there is none. */
  toStored?: (value: unknown) => Checked<unknown>;
}

/** Stored as it is written: whoever reads it copes with any value. */
const AS_WRITTEN: Rule = {};

/** Every setting, in the order in which a write is checked. */
const RULES: Record<keyof AppSettings, Rule> = {
  thinkingDisplayMode: { checkedBy: 'page', isValid: isOneOf('detailed', 'compact', undefined) },
  palette: { checkedBy: 'main', isValid: isPaletteId },
  defaultCommandShell: { isValid: isCommandShellId },
  largePasteThreshold: {
    checkedBy: 'page',
    isValid: (value) => normalizeLargePasteThreshold(value) === value,
  },
  fontScale: {
    checkedBy: 'page',
    isValid: (value) => resolveFontScale({ fontScale: value }) === value,
  },
  chatContentMaxWidth: {
    checkedBy: 'page',
    isValid: (value) => value !== undefined && normalizeChatWidth(value) === value,
  },
  infiniteProviderRetry: { isValid: isBoolean },
  keepAwakeWhileRunning: { checkedBy: 'main', isValid: isBoolean },
  smoothStreaming: { checkedBy: 'page', isValid: isBoolean },
  updatePreference: { isValid: isOneOf('automatic', 'manual') },
  lastNotifiedUpdateVersion: { isValid: isVersionText },
  networkProxy: { toStored: validateNetworkProxy },
  networkPolicy: { checkedBy: 'page', toStored: validateNetworkPolicy },
  speech: { toStored: validateSpeech },
  language: AS_WRITTEN,
  theme: AS_WRITTEN,
  fontFamily: AS_WRITTEN,
  fontSize: AS_WRITTEN,
  keybindings: AS_WRITTEN,
  developerMode: AS_WRITTEN,
  preventScreenSleep: AS_WRITTEN,
  enterToSend: AS_WRITTEN,
  linkOpenTarget: AS_WRITTEN,
  contextUsageDisplay: AS_WRITTEN,
  onboardingDismissed: AS_WRITTEN,
  defaultProviderId: AS_WRITTEN,
  defaultModelId: AS_WRITTEN,
  defaultMode: AS_WRITTEN,
  defaultThinkingLevel: AS_WRITTEN,
  defaultPermissionMode: AS_WRITTEN,
  promptEnhancementProviderId: AS_WRITTEN,
  promptEnhancementModelId: AS_WRITTEN,
  promptEnhancementThinkingLevel: AS_WRITTEN,
  promptEnhancementCustomTemplate: AS_WRITTEN,
  promptEnhancementUserTemplate: AS_WRITTEN,
  imageGeneration: AS_WRITTEN,
  imageGenerationModels: AS_WRITTEN,
  voice: AS_WRITTEN,
};

function checkWrite(settings: JsonRecord, program: 'page' | 'main'): void {
  for (const [name, { checkedBy = program, isValid, toStored }] of Object.entries(RULES)) {
    if (checkedBy !== program || !Object.hasOwn(settings, name)) continue;
    if (isValid?.(settings[name]) === false) {
      const code = name === 'defaultCommandShell' ? 'COMMAND_SHELL_INVALID' : 'INVALID_PARAMS';
      throw new CodedError(code, `${name} is invalid`);
    }
    const checked = toStored?.(settings[name]);
    if (checked?.ok === false) throw new CodedError('INVALID_ARGUMENT', checked.error);
    if (checked) settings[name] = checked.value;
  }
}

/**
 * Checks the members that are there, for the main process, and answers the same object. Fails with
 * a code and the name of the first wrong one. Proxy and speech settings are replaced by the form
 * that is stored.
 */
export function validateSettingsWrite<Settings>(settings: Settings): Settings {
  const fields = record(settings);
  if (fields) checkWrite(fields, 'main');
  return settings;
}

/** The same for a page, before it sends anything; replaces the network policy too. */
export function validatePageSettingsWrite<Settings extends Partial<AppSettings>>(
  settings: Settings,
): Settings {
  checkWrite(settings as JsonRecord, 'page');
  return settings;
}
