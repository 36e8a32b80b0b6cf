import { type JsonRecord, record } from '#shared/values';
import type { AppSettings } from './records.ts';

type KindOf<Value> = Value extends string
  ? 'string'
  : Value extends number
    ? 'number'
    : Value extends boolean
      ? 'boolean'
      : Value extends readonly unknown[]
        ? 'list'
        : 'record';

type Kind = KindOf<string | number | boolean | unknown[] | object>;

const KINDS: { [Name in keyof AppSettings]-?: KindOf<NonNullable<AppSettings[Name]>> } = {
  language: 'string',
  theme: 'string',
  palette: 'string',
  fontFamily: 'string',
  fontScale: 'number',
  fontSize: 'number',
  chatContentMaxWidth: 'number',
  keybindings: 'record',
  developerMode: 'boolean',
  preventScreenSleep: 'boolean',
  keepAwakeWhileRunning: 'boolean',
  updatePreference: 'string',
  lastNotifiedUpdateVersion: 'string',
  networkProxy: 'record',
  networkPolicy: 'record',
  defaultCommandShell: 'string',
  infiniteProviderRetry: 'boolean',
  enterToSend: 'boolean',
  smoothStreaming: 'boolean',
  largePasteThreshold: 'number',
  linkOpenTarget: 'string',
  thinkingDisplayMode: 'string',
  contextUsageDisplay: 'string',
  onboardingDismissed: 'boolean',
  defaultProviderId: 'string',
  defaultModelId: 'string',
  defaultMode: 'string',
  defaultThinkingLevel: 'string',
  defaultPermissionMode: 'string',
  promptEnhancementProviderId: 'string',
  promptEnhancementModelId: 'string',
  promptEnhancementThinkingLevel: 'string',
  promptEnhancementCustomTemplate: 'boolean',
  promptEnhancementUserTemplate: 'string',
  imageGeneration: 'record',
  imageGenerationModels: 'list',
  speech: 'record',
  voice: 'record',
};

function isOfKind(value: unknown, kind: Kind | undefined): boolean {
  if (kind === 'list') return Array.isArray(value);
  if (kind === 'record') return value === null || record(value) !== undefined;
  return kind === undefined || typeof value === kind;
}

/**
 * Stored settings without the members that a damage has left with a value of another type. What
 * this version does not know stays.
 */
export function soundSettings(stored: JsonRecord): AppSettings {
  const kinds: Record<string, Kind | undefined> = KINDS;
  return Object.fromEntries(
    Object.entries(stored).filter(
      ([name, value]) => !Object.hasOwn(kinds, name) || isOfKind(value, kinds[name]),
    ),
  );
}
