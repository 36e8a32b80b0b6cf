export { createNetwork, type Network } from './network.ts';
export { withRegistryOnlyProxy } from './registry-proxy.ts';
