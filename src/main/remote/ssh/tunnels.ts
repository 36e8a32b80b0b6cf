import { createInOrder } from '#main/core';
import { messageOf } from '#shared/errors';
import type { SshHostMetadata } from '#shared/ipc';
import type { Log } from '../log.ts';
import { racpUrlForLocalPort } from './bootstrap.ts';
import { reserveLocalPort } from './ports.ts';
import { sshTargetOf } from './request.ts';
import { createSystemSshTransport, type SshForward, type SshTransport } from './transport.ts';

/** The way to a remote host through its forward. */
export interface SshTunnel {
  url: string;
  localPort: number;
}

export interface SshTunnelOpening {
  /** Whether the program there answers on sealed lines: these lead to nobody else. */
  mustSeal?: boolean;
}

/** Keeps at most one forward for each remote host. */
export interface SshTunnelManager {
  /** Answers the tunnel that the remote host has, or opens one. */
  open(
    hostKey: string,
    ssh: SshHostMetadata,
    sshSecret?: string,
    options?: SshTunnelOpening,
  ): Promise<SshTunnel>;
  /**
   * Takes over a forward that somebody else has opened, in place of the remote host's earlier one.
   */
  adopt(hostKey: string, ssh: SshHostMetadata, forward: SshForward): Promise<SshTunnel>;
  close(hostKey: string): Promise<void>;
  /** Ends all of them. */
  dispose(): Promise<void>;
}

export interface SshTunnelOptions {
  log?: Log;
  buildTransport?(ssh: SshHostMetadata, sshSecret?: string): SshTransport;
  reservePort?(): Promise<number>;
}

interface Entry {
  tunnel: SshTunnel;
  forward: SshForward;
  /** Absent for an adopted forward, which is all that is left of its transport. */
  transport?: SshTransport;
}

export function createSshTunnelManager(options: SshTunnelOptions = {}): SshTunnelManager {
  const { log, reservePort = reserveLocalPort } = options;
  const {
    buildTransport = (ssh, secret) => createSystemSshTransport(sshTargetOf(ssh, secret), { log }),
  } = options;
  const entries = new Map<string, Entry>();
  const inOrder = createInOrder<string>();
  /** Of forwards that are yet to open. */
  const opening = new Set<SshTransport>();

  function enter(hostKey: string, forward: SshForward, transport?: SshTransport): SshTunnel {
    const { localPort } = forward;
    const tunnel = { url: racpUrlForLocalPort(localPort), localPort };
    entries.set(hostKey, { tunnel, forward, transport });
    return tunnel;
  }

  async function end(hostKey: string): Promise<void> {
    const entry = entries.get(hostKey);
    entries.delete(hostKey);
    await entry?.forward.close().catch((error) => {
      log?.('warn', 'ssh forward close threw', { error: messageOf(error) });
    });
    entry?.transport?.dispose();
  }

  async function open(
    hostKey: string,
    ssh: SshHostMetadata,
    sshSecret?: string,
    { mustSeal = false }: SshTunnelOpening = {},
  ) {
    const known = entries.get(hostKey);
    if (known) return known.tunnel;
    const transport = buildTransport(ssh, sshSecret);
    opening.add(transport);
    try {
      const { remotePort } = ssh;
      const localPort = await reservePort();
      const forward = await transport.forward({
        localPort,
        remoteHost: '127.0.0.1',
        remotePort,
        mustBeOwn: !mustSeal,
      });
      log?.('info', 'ssh forward open', { hostKey, localPort, remotePort });
      return enter(hostKey, forward, transport);
    } catch (error) {
      transport.dispose();
      throw error;
    } finally {
      opening.delete(transport);
    }
  }

  return {
    open: (hostKey, ...way) => inOrder(hostKey, () => open(hostKey, ...way)),
    adopt: (hostKey, _ssh, forward) =>
      inOrder(hostKey, async () => {
        await end(hostKey);
        return enter(hostKey, forward);
      }),
    close: (hostKey) => inOrder(hostKey, () => end(hostKey)),
    async dispose() {
      for (const transport of opening) transport.dispose();
      await Promise.all([...entries.keys()].map(end));
    },
  };
}
