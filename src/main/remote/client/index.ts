/*
 * Wraps one `RacpClient` so that several listeners can share its events, and uses such a wrapper
 * for the pairing exchange. Events enter through `onEvent` and fan out over a set of listeners;
 * requests go straight to the client. Pairing opens a connection with the pairing token, asks for
 * a device token and closes the connection again, whatever came of it.
 */
import { CodedError, messageOf } from '#shared/errors';
import type { RacpEvent } from '#shared/racp';
import { trimmed } from '#shared/values';
import type { Log } from '../log.ts';
import {
  type RacpAsk,
  RacpClient,
  type RacpClientOptions,
  type RacpClientState,
} from './racp-client.ts';
import { wsClientTransport } from './transport.ts';

export type { RacpAsk } from './racp-client.ts';
export { wsClientTransport } from './transport.ts';

/** The connection to one remote host, for any number of listeners. */
export interface RemoteHostClient {
  client: {
    request: RacpAsk;
    /** Returns what ends it. */
    subscribe(listener: (event: RacpEvent) => void): () => void;
  };
  state(): RacpClientState;
  connect(): Promise<unknown>;
  close(): void;
}

export interface RemoteHostClientOptions
  extends Pick<
    RacpClientOptions,
    'transport' | 'requestTimeoutMs' | 'reconnect' | 'onStateChange' | 'onSubscriptionClosed'
  > {
  clientInfo: RacpClientOptions['client'];
  log?: Log;
}

export function createRacpRemoteHostClient(options: RemoteHostClientOptions): RemoteHostClient {
  const { clientInfo, log, ...rest } = options;
  const listeners = new Set<(event: RacpEvent) => void>();
  const client = new RacpClient({
    ...rest,
    client: clientInfo,
    log,
    onEvent(event) {
      // Being a set, it holds a function subscribed twice just once, and the first unsubscribing
      // ends it for both.
      for (const listener of listeners) {
        try {
          listener(event);
        } catch (error) {
          // Caught per listener, so that one that throws doesn't keep the event from those after
          // it.
          log?.('warn', 'remote event listener threw', messageOf(error));
        }
      }
    },
  });
  return {
    client: {
      request: client.request,
      subscribe(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
    },
    // Read at each call, since the state changes over the client's life.
    state: () => client.state,
    connect: () => client.connect(),
    close: () => client.close(),
  };
}

export interface PairingExchange {
  url: string;
  /** Serves once. */
  pairingToken: string;
  /** The name under which the remote host lists this desktop. */
  label: string;
  /** See `wsClientTransport`. */
  mustSeal?: boolean;
  clientInfo: RacpClientOptions['client'];
  log?: Log;
}

/** Trades the pairing token for the one that this desktop keeps. */
export async function exchangePairingToken(options: PairingExchange): Promise<string> {
  const { url, pairingToken, label, mustSeal, clientInfo, log } = options;
  const host = createRacpRemoteHostClient({
    transport: wsClientTransport({ url, token: pairingToken, mustSeal }),
    clientInfo,
    log,
  });
  // Connecting stands inside the `try`, so a handshake that fails also ends in `close`.
  try {
    await host.connect();
    const answer = await host.client.request('connection/pair', { deviceLabel: label });
    const deviceToken = trimmed(answer?.deviceToken);
    if (deviceToken) return deviceToken;
    throw new CodedError('PAIRING_FAILED', 'wexa-host did not return a device token');
  } finally {
    host.close();
  }
}
