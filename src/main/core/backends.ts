import type { AgentSidecar } from '#main/children';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';

/** The agent sidecar, as far as requests and turns work with it. */
export type SidecarClient = Pick<
  AgentSidecar,
  | 'call'
  | 'lastHeardAt'
  | 'killForRestart'
  | 'setProjectInstructionRoot'
  | 'clearProjectInstructionRoot'
  | 'clearVendorAuthBindings'
>;

/**
 * Host-core and the agent sidecar as they run now. A restart replaces them: ask at each use, and
 * keep neither.
 */
export interface Backends {
  /** Null while it is away, for what can do without. */
  getHost(): HostClient | null;
  getSidecar(): SidecarClient | null;
  /** Fails with "HOST_UNAVAILABLE" while it is away, as `sidecar` does. */
  host(): HostClient;
  sidecar(): SidecarClient;
}

function present<Client>(client: Client | null, name: string): Client {
  if (client === null) throw new CodedError('HOST_UNAVAILABLE', `${name} unavailable`);
  return client;
}

/** `children` holds the clients of the moment. */
export function createBackends(children: {
  readonly host: HostClient | null;
  readonly sidecar: SidecarClient | null;
}): Backends {
  return {
    getHost: () => children.host,
    getSidecar: () => children.sidecar,
    host: () => present(children.host, 'host'),
    sidecar: () => present(children.sidecar, 'sidecar'),
  };
}

/** Tells plugins the language of the interface. A host-core that is away is told when it starts. */
export async function syncPluginDisplayLocale(
  host: HostClient | null,
  locale: string,
): Promise<void> {
  await host?.call('plugins.setLocale', { locale }).catch(() => {});
}
