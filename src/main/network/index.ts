export { createNetwork } from './network.ts';
export { reasonOf } from './reason.ts';
export { withRegistryOnlyProxy } from './registry-proxy.ts';
