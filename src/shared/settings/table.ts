import { type Checked, validateNetworkPolicy, validateNetworkProxy } from '#shared/network';
import { isCommandShellId } from '#shared/shells';
import { validateSpeechSettings } from '#shared/speech';
import { isPaletteId, normalizeChatWidth, resolveFontScale } from './appearance.ts';
import type { AppSettings } from './records.ts';
import { normalizeLargePasteThreshold } from './rules.ts';

type KindOf<Value> = Value extends string
  ? 'string'
  : Value extends number
    ? 'number'
    : Value extends boolean
      ? 'boolean'
      : Value extends readonly unknown[]
        ? 'list'
        : 'record';

export interface Setting<Kind = KindOf<string | number | boolean | unknown[] | object>> {
  /** A stored value of another type is left out when it is read. */
  kind: Kind;
  /** The check for a new value; without it, any value passes. */
  isValid?: (value: unknown) => boolean;
  /** The same for a value that has a form of its own in the store: answers that, or what is wrong. */
  toStored?: (value: unknown) => Checked<unknown>;
  /** The program that checks a write; the other one lets it pass. Both do where neither is named. */
  checkedBy?: 'page' | 'main';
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

/** Every setting, in the order in which a write is checked. */
export const SETTINGS: {
  readonly [Name in keyof AppSettings]-?: Setting<KindOf<NonNullable<AppSettings[Name]>>>;
} = {
  thinkingDisplayMode: {
    kind: 'string',
    checkedBy: 'page',
    isValid: isOneOf('detailed', 'compact', undefined),
  },
  palette: { kind: 'string', checkedBy: 'main', isValid: isPaletteId },
  defaultCommandShell: { kind: 'string', isValid: isCommandShellId },
  largePasteThreshold: {
    kind: 'number',
    checkedBy: 'page',
    isValid: (value) => normalizeLargePasteThreshold(value) === value,
  },
  fontScale: {
    kind: 'number',
    checkedBy: 'page',
    isValid: (value) => resolveFontScale({ fontScale: value }) === value,
  },
  chatContentMaxWidth: {
    kind: 'number',
    checkedBy: 'page',
    isValid: (value) => value !== undefined && normalizeChatWidth(value) === value,
  },
  infiniteProviderRetry: { kind: 'boolean', isValid: isBoolean },
  keepAwakeWhileRunning: { kind: 'boolean', checkedBy: 'main', isValid: isBoolean },
  smoothStreaming: { kind: 'boolean', checkedBy: 'page', isValid: isBoolean },
  updatePreference: { kind: 'string', isValid: isOneOf('automatic', 'manual') },
  lastNotifiedUpdateVersion: { kind: 'string', isValid: isVersionText },
  networkProxy: { kind: 'record', toStored: validateNetworkProxy },
  networkPolicy: { kind: 'record', checkedBy: 'page', toStored: validateNetworkPolicy },
  speech: { kind: 'record', toStored: validateSpeech },
  language: { kind: 'string' },
  theme: { kind: 'string' },
  fontFamily: { kind: 'string' },
  fontSize: { kind: 'number' },
  keybindings: { kind: 'record' },
  developerMode: { kind: 'boolean' },
  preventScreenSleep: { kind: 'boolean' },
  enterToSend: { kind: 'boolean' },
  linkOpenTarget: { kind: 'string' },
  contextUsageDisplay: { kind: 'string' },
  onboardingDismissed: { kind: 'boolean' },
  defaultProviderId: { kind: 'string' },
  defaultModelId: { kind: 'string' },
  defaultMode: { kind: 'string' },
  defaultThinkingLevel: { kind: 'string' },
  defaultPermissionMode: { kind: 'string' },
  promptEnhancementProviderId: { kind: 'string' },
  promptEnhancementModelId: { kind: 'string' },
  promptEnhancementThinkingLevel: { kind: 'string' },
  promptEnhancementCustomTemplate: { kind: 'boolean' },
  promptEnhancementUserTemplate: { kind: 'string' },
  imageGeneration: { kind: 'record' },
  imageGenerationModels: { kind: 'list' },
  pluginMarketSource: {
    kind: 'string',
    isValid: isOneOf('official', 'github', 'mirror', 'custom'),
  },
  pluginMarketCustomUrl: { kind: 'string' },
  voice: { kind: 'record' },
};
