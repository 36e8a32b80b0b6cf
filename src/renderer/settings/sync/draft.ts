import { readStored, writeStored } from '#renderer/store';
import type { ConfigSyncRemoteMode, ConfigSyncState } from '#shared/host';
import { record } from '#shared/values';
import { CONFIG_SYNC_CATEGORIES, type SyncChoice } from './categories.ts';

const CONFIG_SYNC_DRAFT_KEY = 'wexa.desktop.configSyncDraft';
const MAX_LENGTH = 2048;
const DIRECTORY = 'wexa-desktop';
const TEXTS = ['endpoint', 'username', 'directory', 'deviceLabel'] as const;

/** The content of the form. It outlives the page, and never holds a password. */
export interface ConfigSyncDraft extends Partial<SyncPlace> {
  remoteMode?: ConfigSyncRemoteMode;
  categories?: Partial<SyncChoice>;
  /** Whether the draft says what holds on this device, and not what the user is about to change. */
  saved?: boolean;
}

/** The vault's place, and the name of this device there. */
export type SyncPlace = Record<(typeof TEXTS)[number], string>;

/** The members of these names that hold what they should. */
function picked<Name extends string, Value>(
  names: readonly Name[],
  from: Record<string, unknown> = {},
  isSound: (value: unknown) => value is Value,
): Partial<Record<Name, Value>> {
  const found = names.filter((name) => isSound(from[name])).map((name) => [name, from[name]]);
  return Object.fromEntries(found);
}

const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_LENGTH;
const isChoice = (value: unknown): value is boolean => typeof value === 'boolean';
const isMode = (value: unknown): value is ConfigSyncRemoteMode =>
  value === 'strict' || value === 'appendOnly';

function sound(value: unknown): ConfigSyncDraft {
  const draft = record(value);
  const categories = picked(CONFIG_SYNC_CATEGORIES, record(draft?.categories), isChoice);
  return {
    ...picked(TEXTS, draft, isText),
    ...picked(['remoteMode'], draft, isMode),
    ...picked(['saved'], draft, isChoice),
    ...(Object.keys(categories).length > 0 && { categories }),
  };
}

export const readConfigSyncDraft = (): ConfigSyncDraft => sound(readStored(CONFIG_SYNC_DRAFT_KEY));

export const writeConfigSyncDraft = (draft: ConfigSyncDraft): void =>
  writeStored(CONFIG_SYNC_DRAFT_KEY, sound(draft));

export const clearConfigSyncDraft = (): void => writeStored(CONFIG_SYNC_DRAFT_KEY, undefined);

export const placeFrom = (draft: ConfigSyncDraft): SyncPlace => ({
  endpoint: draft.endpoint ?? '',
  username: draft.username ?? '',
  directory: draft.directory ?? DIRECTORY,
  deviceLabel: draft.deviceLabel ?? '',
});

/** The connection of this device as a form would say it. */
export function draftFromState(state: ConfigSyncState): ConfigSyncDraft {
  const { endpoint, username, directory, deviceLabel, remoteMode } = state;
  const { categories, includeSecrets = false, includeMemory = false } = state;
  return sound({
    endpoint,
    username,
    directory,
    deviceLabel,
    remoteMode,
    categories: { ...categories, credentials: includeSecrets, memory: includeMemory },
    saved: true,
  });
}
