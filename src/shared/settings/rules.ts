/*
 * Settles the settings members that programs act on, so that missing or wrong values get a usable
 * one. One function serves the main process and takes anything, the other serves pages, and both
 * choose the shell by the same helper. Each spreads its input into a new object first and
 * overwrites after, so members it does not name pass through as they are.
 */
import { normalizeMode } from '#shared/chat';
import { migrateKeybindingOverrides } from '#shared/keys';
import { normalizeNetworkPolicy, normalizeNetworkProxy } from '#shared/network';
import { defaultCommandShellForPlatform, isCommandShellId } from '#shared/shells';
import { record } from '#shared/values';
import { resolveFontScale } from './appearance.ts';
import type { AppSettings } from './records.ts';

const DEFAULT_LARGE_PASTE_THRESHOLD = 600;
export const MIN_LARGE_PASTE_THRESHOLD = 1;
export const MAX_LARGE_PASTE_THRESHOLD = 1_000_000;

export function normalizeLargePasteThreshold(value: unknown): number {
  // A number out of range is not moved to the nearest bound: 0, 600.5 and 2,000,000 all give 600.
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

/** Settings as a page reads them, with the members on which pages act made sure. */
export function normalizePageSettings(settings: AppSettings, platform: string): AppSettings {
  // The font scale needs the whole object, because a `fontSize` of 16 without a `fontScale` has to
  // become 1.15.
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
