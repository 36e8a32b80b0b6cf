export {
  BROWSER_PARTITION,
  createNetwork,
  LARGEST_PLUGIN_MESSAGE,
  type Network,
} from './network.ts';
export type { ProxyPassword } from './proxy-password.ts';
export { reasonOf } from './reason.ts';
export { withRegistryOnlyProxy } from './registry-proxy.ts';
export { standInsAt } from './stand-ins.ts';
