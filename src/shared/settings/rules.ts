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

type Valid = (value: unknown) => boolean;

/** What a member must be to be stored, in the order in which a write is checked. */
const RULES = {
  thinkingDisplayMode: isOneOf('detailed', 'compact', undefined),
  palette: isPaletteId,
  defaultCommandShell: isCommandShellId,
  largePasteThreshold: (value) => normalizeLargePasteThreshold(value) === value,
  fontScale: (value) => resolveFontScale({ fontScale: value }) === value,
  chatContentMaxWidth: (value) => value !== undefined && normalizeChatWidth(value) === value,
  infiniteProviderRetry: isBoolean,
  keepAwakeWhileRunning: isBoolean,
  smoothStreaming: isBoolean,
  updatePreference: isOneOf('automatic', 'manual'),
  lastNotifiedUpdateVersion: isVersionText,
} satisfies { [Name in keyof AppSettings]?: Valid };

type RuleName = keyof typeof RULES;

/** The main process lets pass what only matters to pages, and a page what it never writes. */
const PAGE_ONLY: readonly RuleName[] = [
  'thinkingDisplayMode',
  'largePasteThreshold',
  'fontScale',
  'chatContentMaxWidth',
  'smoothStreaming',
];
const MAIN_ONLY: readonly RuleName[] = ['palette', 'keepAwakeWhileRunning'];

function checkMembers(settings: JsonRecord, skipped: readonly RuleName[]): void {
  for (const name of Object.keys(RULES) as RuleName[]) {
    if (skipped.includes(name) || !Object.hasOwn(settings, name)) continue;
    const isValid: Valid = RULES[name];
    if (isValid(settings[name])) continue;
    const code = name === 'defaultCommandShell' ? 'COMMAND_SHELL_INVALID' : 'INVALID_PARAMS';
    throw new CodedError(code, `${name} is invalid`);
  }
}

/** Puts the form that is stored in the place of what was given. */
function replaceMember(
  settings: JsonRecord,
  name: keyof AppSettings,
  validate: (value: unknown) => Checked<unknown>,
): void {
  if (!Object.hasOwn(settings, name)) return;
  const checked = validate(settings[name]);
  if (!checked.ok) throw new CodedError('INVALID_ARGUMENT', checked.error);
  settings[name] = checked.value;
}

/** An absent member would be left as it is, so null takes the stored settings away. */
const validateSpeech = (value: unknown) => ({
  ok: true as const,
  value: validateSpeechSettings(value) ?? null,
});

/**
 * Checks the members that are there, for the main process, and answers the same object. Fails with
 * a code and the name of the first wrong one. Proxy and speech settings are replaced by the form
 * that is stored.
 */
export function validateSettingsWrite<Settings>(settings: Settings): Settings {
  const fields = record(settings);
  if (!fields) return settings;
  checkMembers(fields, PAGE_ONLY);
  replaceMember(fields, 'networkProxy', validateNetworkProxy);
  replaceMember(fields, 'speech', validateSpeech);
  return settings;
}

/** The same for a page, before it sends anything; replaces the network policy too. */
export function validatePageSettingsWrite<Settings extends Partial<AppSettings>>(
  settings: Settings,
): Settings {
  const fields = settings as JsonRecord;
  checkMembers(fields, MAIN_ONLY);
  replaceMember(fields, 'networkProxy', validateNetworkProxy);
  replaceMember(fields, 'networkPolicy', validateNetworkPolicy);
  replaceMember(fields, 'speech', validateSpeech);
  return settings;
}
