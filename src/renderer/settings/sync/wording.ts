import { formatBytes } from '#renderer/foundation';
import type { Status } from '#renderer/kit';
import { isStoreFull } from '#shared/errors';
import type { ConfigSyncProgress, ConfigSyncStatus } from '#shared/host';
import type { TextKey } from '#shared/texts';

/** The mark that stands before the name of a state. */
export const STATUS_MARKS: Readonly<Record<ConfigSyncStatus, Status>> = {
  notConfigured: 'selected',
  locked: 'permission',
  upToDate: 'completed',
  localChangesPending: 'unread',
  syncing: 'running',
  offline: 'failed',
  unsupportedServer: 'failed',
  conflict: 'permission',
  awaitingActivation: 'permission',
  paused: 'stopped',
  error: 'failed',
};

/** The advice for each kind of failure. Codes that are not listed get the general one. */
const CONFIG_SYNC_ERROR_KINDS = {
  AUTH: 'auth',
  PERMISSION: 'permission',
  NOT_FOUND: 'notFound',
  CONFLICT: 'conflict',
  QUOTA: 'quota',
  RATE_LIMIT: 'rateLimit',
  SERVER: 'server',
  TIMEOUT: 'network',
  NETWORK: 'network',
  REDIRECT: 'redirect',
  UNSUPPORTED: 'unsupported',
  LOCKED: 'locked',
  INVALID: 'invalid',
  DECRYPT: 'password',
  PASSWORD: 'password',
  CRYPTO: 'password',
  LIMIT_EXCEEDED: 'limit',
  DAMAGED: 'damaged',
  SET_BACK: 'setBack',
  UNUSABLE: 'unusable',
  MODE: 'mode',
  NEWER: 'newer',
} as const;

/** Tells what the user can do about a failure, by the code within its text. */
export function adviceFor(message: string): TextKey {
  const code = /CONFIG_SYNC_([A-Z0-9_]+)/.exec(message)?.[1] ?? '';
  if (isStoreFull(message)) return 'errors.storeFull';
  if (code === 'PASSWORD_TOO_SHORT') return 'settings.configSync.passwordTooShort';
  const kind = Object.hasOwn(CONFIG_SYNC_ERROR_KINDS, code)
    ? CONFIG_SYNC_ERROR_KINDS[code as keyof typeof CONFIG_SYNC_ERROR_KINDS]
    : 'unknown';
  return `settings.configSync.errors.${kind}`;
}

const countOf = (value: number | undefined): number =>
  value !== undefined && Number.isFinite(value) && value > 0 ? value : 0;

export interface SyncProgressView {
  /** From 0 to 1; nothing while there is no telling. */
  share?: number;
  /** How much of how much; the last ones tell the share. */
  figures: { textKey: TextKey; done: string; total: string }[];
}

/** How far a run is: by its bytes, else by the things that it brings. */
export function syncProgressView(progress: ConfigSyncProgress): SyncProgressView {
  const known = [
    {
      textKey: 'settings.configSync.progress.objects' as const,
      done: countOf(progress.done),
      total: countOf(progress.total),
      textOf: String,
    },
    {
      textKey: 'settings.configSync.progress.bytes' as const,
      done: countOf(progress.bytesDone),
      total: countOf(progress.bytesTotal),
      textOf: (bytes: number) => formatBytes(bytes),
    },
  ].filter(({ total }) => total > 0);
  const last = known.at(-1);
  return {
    ...(last && { share: Math.min(1, last.done / last.total) }),
    figures: known.map(({ textKey, done, total, textOf }) => ({
      textKey,
      done: textOf(done),
      total: textOf(total),
    })),
  };
}

/** A moment as one writes it in the language; a text that is none stays as it is. */
export function formatSyncTime(text: string, language: string): string {
  const moment = new Date(text);
  return Number.isNaN(moment.getTime()) ? text : moment.toLocaleString(language);
}
