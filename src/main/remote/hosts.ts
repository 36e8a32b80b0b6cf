import {
  createInOrder,
  type MainEvents,
  type RequestRouter,
  type SendToRenderer,
} from '#main/core';
import { newestFirst } from '#main/sessions';
import type { KeyStore } from '#platform';
import type { SessionRecord } from '#shared/chat';
import { CodedError, messageOf } from '#shared/errors';
import type {
  RemoteHostBootstrapResult,
  RemoteHostPairRequest,
  RemoteHostSummary,
  RequestAnswer,
  RequestArgs,
  SshBootstrapRequest,
} from '#shared/ipc';
import { trimmed } from '#shared/values';
import {
  createRacpRemoteHostClient,
  exchangePairingToken,
  type RemoteHostClient,
  wsClientTransport,
} from './client/index.ts';
import { createRemoteHostConnection, RESYNC, type RemoteHostConnection } from './connection.ts';
import { inWords } from './failures.ts';
import { synthesizeHostKey } from './host-key.ts';
import type { Log } from './log.ts';
import {
  createRemoteHostRegistry,
  isSealed,
  type RemoteHostRecord,
  type RemoteHostRegistry,
  sshHostRecord,
  sshMetadataOf,
  transportOf,
} from './registry.ts';
import { createBackendRouter } from './router.ts';
import {
  createSshBootstrap,
  createSshTunnelManager,
  type SshBootstrapOptions,
  type SshTunnelManager,
  synthesizeSshHostKey,
  validateTarget,
} from './ssh/index.ts';

export interface RemoteHostsBootOptions {
  dataDir: string;
  encryption: KeyStore;
  events: Pick<MainEvents, 'agent' | 'sessions'>;
  sendToRenderer: SendToRenderer;
  /** The desktop as other machines know it. They get the program of the same version. */
  clientInfo: { name: string; version: string };
  /** The language of the interface. */
  getLocale(): string;
  log?: Log;
  tunnels?: SshTunnelManager;
  sshBootstrap?: Partial<SshBootstrapOptions>;
}

/** The connections to the user's other machines. */
export interface RemoteHostsBoot {
  /** Takes the requests that address a session on one of them. */
  router: RequestRouter;
  /** Connects all that are stored, and answers how many came up. */
  open(): Promise<number>;
  closeAll(): Promise<void>;
  /** The sessions of those that were reached in this run. */
  sessions(): SessionRecord[];
  /** Tells a page that comes late what runs on them. */
  tellNewPage(): void;

  list(): Promise<RemoteHostSummary[]>;
  /** Stores the remote host, also when it can't be opened right after it was paired. */
  pair(request: RemoteHostPairRequest): Promise<RemoteHostSummary>;
  bootstrapHost(request: SshBootstrapRequest): Promise<RemoteHostBootstrapResult>;
  removeHost(hostKey: string): Promise<void>;
}

/** A remote host that was reached in this run. Its line may have gone since. */
interface OpenHost {
  adapter: RemoteHostClient;
  connection: RemoteHostConnection;
  url: string;
}

const invalid = (message: string, field?: string) =>
  new CodedError('INVALID_ARGUMENT', message, field && { field });

function assertHostKey(hostKey: string): string {
  if (hostKey.includes(':')) throw invalid("hostKey must not contain ':'", 'hostKey');
  return hostKey;
}

/**
 * The key that the machine has, if it is made from this one. Otherwise the key itself, unless another
 * machine has it: then the first free one that is made from it.
 */
async function keyFor(
  registry: RemoteHostRegistry,
  wanted: string,
  isSame: (host: RemoteHostRecord) => boolean,
): Promise<string> {
  const hosts = await registry.list();
  const isMadeFromIt = ({ hostKey }: RemoteHostRecord) =>
    hostKey === wanted ||
    (hostKey.startsWith(`${wanted}-`) && /^\d+$/.test(hostKey.slice(wanted.length + 1)));
  const known = hosts.find((host) => isSame(host) && isMadeFromIt(host));
  if (known) return known.hostKey;
  const taken = new Set(hosts.map(({ hostKey }) => hostKey));
  let key = wanted;
  for (let number = 2; taken.has(key); number += 1) key = `${wanted}-${number}`;
  return key;
}

export function createRemoteHostsBoot(options: RemoteHostsBootOptions): RemoteHostsBoot {
  const { dataDir, encryption, events, sendToRenderer, clientInfo, log } = options;
  const registry = createRemoteHostRegistry({ dataDir, encryption, log });
  const tunnels = options.tunnels ?? createSshTunnelManager({ log });
  const router = createBackendRouter({ log });
  const inOrder = createInOrder<string>();
  const hosts = new Map<string, OpenHost>();
  let isClosed = false;

  const bootstrapper = createSshBootstrap({
    version: clientInfo.version,
    // The program there has just been installed, in this very version.
    exchangePairing: (pairing) =>
      exchangePairingToken({ ...pairing, mustSeal: true, clientInfo, log }),
    log,
    ...options.sshBootstrap,
  });

  const failInWords = (error: unknown): never => {
    throw inWords(error, options.getLocale());
  };

  function assertOpen(): void {
    if (isClosed) throw new CodedError('AGENT_UNAVAILABLE', 'remote hosts are not ready yet');
  }

  /** Call it before anything is agreed with a remote host that could not be kept. */
  function assertCanStore(): void {
    try {
      registry.assertCanStore();
    } catch (error) {
      failInWords(error);
    }
  }

  const summaryOf = (host: RemoteHostRecord): RemoteHostSummary => {
    const opened = hosts.get(host.hostKey);
    return {
      hostKey: host.hostKey,
      label: host.label,
      url: opened?.url ?? host.url,
      connected: opened?.adapter.state() === 'connected',
      transport: transportOf(host),
    };
  };

  async function openHost(host: RemoteHostRecord): Promise<void> {
    const { hostKey, deviceToken, sshSecret } = host;
    const ssh = sshMetadataOf(host);
    const mustSeal = isSealed(host);
    const { url } = ssh ? await tunnels.open(hostKey, ssh, sshSecret, { mustSeal }) : host;
    let wasSealed = mustSeal;
    const adapter = createRacpRemoteHostClient({
      transport: wsClientTransport({
        url,
        token: deviceToken,
        mustSeal,
        onSealed() {
          wasSealed = true;
        },
      }),
      clientInfo,
      log,
      onSubscriptionClosed: ({ sessionId }) => void connection.watchAgain(sessionId),
      onStateChange(state) {
        // A quit is no lost line: the next start finds the turns that run there.
        if (isClosed) return;
        if (state === 'disconnected' || state === 'error') connection.endRunning();
      },
    });
    const connection = createRemoteHostConnection({
      hostKey,
      label: host.label,
      client: adapter.client,
      router,
      events,
      sendToRenderer,
      log,
    });
    try {
      await adapter.connect();
      await connection.open();
      assertOpen();
      if (wasSealed !== mustSeal) {
        await registry.upsert({ ...host, metadata: { ...host.metadata, sealed: true } });
      }
    } catch (error) {
      connection.close();
      adapter.close();
      if (ssh) await tunnels.close(hostKey);
      throw error;
    }
    hosts.set(hostKey, { adapter, connection, url });
    events.sessions.emit(RESYNC);
  }

  async function closeLive(hostKey: string): Promise<void> {
    const host = hosts.get(hostKey);
    if (!host) return;
    hosts.delete(hostKey);
    // The sessions there go on, but this window no longer hears of them.
    host.adapter.close();
    host.connection.close();
    await tunnels.close(hostKey);
  }

  /** Stores the remote host before it is opened: what was agreed with it can't be agreed again. */
  async function addHost(host: RemoteHostRecord): Promise<RemoteHostSummary> {
    await registry.upsert(host);
    await closeLive(host.hostKey);
    await openHost(host).catch((error) => {
      const message = `remote host ${host.hostKey} paired but failed to open`;
      log?.('warn', message, messageOf(error));
    });
    return summaryOf(host);
  }

  const sessions = () => [...hosts.values()].flatMap(({ connection }) => connection.sessions());

  /** Adds the sessions of other machines to the list: all, or those that are asked for by their ids. */
  function withRemoteSessions(
    [request]: Partial<RequestArgs<'sessionList'>>,
    answer: RequestAnswer<'sessionList'>,
  ): RequestAnswer<'sessionList'> {
    const { ids } = request ?? {};
    const remote = ids ? sessions().filter(({ id }) => ids.includes(id)) : sessions();
    if (remote.length === 0) return answer;
    return { ...answer, sessions: [...answer.sessions, ...remote].sort(newestFirst) };
  }

  return {
    router: {
      route: (channel, args) => router.route(channel, args).catch(failInWords),
      // Requests of this process do not come here, so they see the sessions of this machine only.
      complete: (key, args, answer) =>
        key === 'sessionList'
          ? withRemoteSessions(args as [], answer as RequestAnswer<'sessionList'>)
          : answer,
    },

    async open() {
      const stored = await registry.list();
      // They open side by side: one that does not answer would keep the others waiting.
      const opened = await Promise.all(
        stored.map((host) =>
          inOrder(host.hostKey, async () => {
            if (isClosed || hosts.has(host.hostKey)) return false;
            await openHost(host);
            return true;
          }).catch((error) => {
            const message = `remote host ${host.hostKey} failed to open; leaving it disconnected`;
            log?.('warn', message, messageOf(error));
            return false;
          }),
        ),
      );
      const count = opened.filter(Boolean).length;
      if (count > 0) log?.('info', 'remote hosts connected', { count });
      return count;
    },

    async closeAll() {
      isClosed = true;
      await Promise.all([...hosts.keys()].map(closeLive));
      await tunnels.dispose();
    },

    sessions,
    tellNewPage() {
      for (const { adapter, connection } of hosts.values()) {
        if (adapter.state() === 'connected') connection.tellRunning();
      }
    },

    async list() {
      assertOpen();
      return (await registry.list()).map(summaryOf);
    },

    async pair(request) {
      assertOpen();
      const url = trimmed(request.url);
      const pairingToken = trimmed(request.pairingToken);
      if (!url || !pairingToken) throw invalid('url and pairingToken are required');
      const label = trimmed(request.label) ?? 'desktop';
      const given = trimmed(request.hostKey);
      const wanted = assertHostKey(given ?? synthesizeHostKey(url, label));
      assertCanStore();
      const hostKey = given ?? (await keyFor(registry, wanted, (host) => host.url === url));
      return inOrder(hostKey, async () => {
        const pairing = { url, pairingToken, label, clientInfo, log };
        const deviceToken = await exchangePairingToken(pairing);
        return addHost({ hostKey, label, url, deviceToken });
      }).catch(failInWords);
    },

    async bootstrapHost(request) {
      assertOpen();
      const host = trimmed(request.host);
      if (!host) throw invalid('host is required', 'host');
      const label = trimmed(request.label) ?? host;
      const target = validateTarget({ ...request, host });
      const given = trimmed(request.hostKey);
      const wanted = assertHostKey(given ?? synthesizeSshHostKey(target, label));
      assertCanStore();
      const isSame = (known: RemoteHostRecord) => {
        const ssh = sshMetadataOf(known);
        return ssh?.host === target.host && ssh.port === target.port && ssh.user === target.user;
      };
      const hostKey = given ?? (await keyFor(registry, wanted, isSame));
      return inOrder(hostKey, async () => {
        const outcome = await bootstrapper.bootstrap({ ...request, host, label, hostKey });
        const { forward, ssh, steps } = outcome;
        await closeLive(hostKey);
        await tunnels.adopt(hostKey, ssh, forward);
        const added = await addHost(sshHostRecord(outcome)).catch(async (error) => {
          await tunnels.close(hostKey);
          throw error;
        });
        return { host: added, ssh, steps };
      }).catch(failInWords);
    },

    async removeHost(given) {
      assertOpen();
      const hostKey = trimmed(given);
      if (!hostKey) throw invalid('hostKey is required', 'hostKey');
      await inOrder(hostKey, async () => {
        await closeLive(hostKey);
        await tunnels.close(hostKey);
        await registry.remove(hostKey);
      });
      events.sessions.emit({ reason: 'remote.host.removed' });
    },
  };
}
