/** Other machines of the user, whose sessions stand in this window. */
export interface RemoteHostRequests {
  remoteHostList(): { hosts: RemoteHostSummary[] };
  /** Pairs with a program that runs. Its token serves once, so it is not sent before all is checked. */
  remoteHostPair(request: RemoteHostPairRequest): { host: RemoteHostSummary };
  /** Installs the program over SSH, starts it, and pairs with it. May take minutes. */
  remoteHostBootstrap(request: SshBootstrapRequest): RemoteHostBootstrapResult;
  remoteHostRemove(request: { hostKey: string }): { ok: boolean };
}

export interface RemoteHostSummary {
  hostKey: string;
  label: string;
  url: string;
  /** As of now. */
  connected: boolean;
  transport: 'ssh' | 'direct';
}

export interface RemoteHostPairRequest {
  /** Of its web socket. */
  url: string;
  pairingToken: string;
  /** "desktop" when absent. */
  label?: string;
  /** Made from address and label when absent. */
  hostKey?: string;
}

/** A machine that the user can log in to. What is absent is up to their own SSH settings. */
export interface SshBootstrapRequest {
  host: string;
  port?: number | string;
  user?: string;
  /** A private key on this machine. */
  identityFile?: string;
  password?: string;
  /** The host's name when absent. */
  label?: string;
  hostKey?: string;
  /** The port for the program there; it chooses one when this is absent. */
  remotePort?: number | string;
}

export interface RemoteHostBootstrapResult {
  host: RemoteHostSummary;
  ssh: SshHostMetadata;
  /** The steps that were carried out, in their order. */
  steps: string[];
}

/** How to reach such a machine again. Holds no secret. */
export interface SshHostMetadata {
  host: string;
  port?: number;
  user?: string;
  identityFile?: string;
  /** Absent for a key or an agent. */
  auth?: 'password';
  remotePort: number;
  /** Of the program there. */
  version: string;
}
