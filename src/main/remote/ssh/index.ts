/** Reaches other machines through the system's ssh. Knows nothing of what is done there. */
export {
  createSshBootstrap,
  type SshBootstrapOptions,
} from './bootstrap.ts';
export {
  parseSshMetadata,
  type SshBootstrapRequest,
  type SshHostMetadata,
  synthesizeSshHostKey,
  validateTarget,
} from './request.ts';
export { createSshTunnelManager, type SshTunnelManager } from './tunnels.ts';
