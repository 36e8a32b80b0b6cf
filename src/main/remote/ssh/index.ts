/** Reaches other machines through the system's ssh. Knows nothing of what is done there. */
export {
  createSshBootstrap,
  type SshBootstrapOptions,
  type SshBootstrapOutcome,
} from './bootstrap.ts';
export {
  parseSshMetadata,
  synthesizeSshHostKey,
  validateTarget,
} from './request.ts';
export { createSshTunnelManager, type SshTunnelManager } from './tunnels.ts';
