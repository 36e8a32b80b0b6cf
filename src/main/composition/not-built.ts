import type { RequestKey } from '#shared/ipc';

/**
 * The requests whose areas are still to be built, by what they belong to. The page reads "… is not
 * available yet". Who builds one types it in `shared/ipc/areas`, answers it, and takes it out here.
 */
export const NOT_BUILT = {
  'Linking a phone': [
    'phoneConnectionStatus',
    'phoneConnectionPair',
    'phoneConnectionDisconnect',
    'phoneConnectionCancelPairing',
  ],
} as const satisfies Record<string, readonly RequestKey[]>;
