export { isLocalName } from './guard.ts';
export {
  BROWSER_PARTITION,
  createNetwork,
  MAX_PLUGIN_MESSAGE_BYTES,
  type Network,
} from './network.ts';
export type { ProxyPassword } from './proxy-password.ts';
export { reasonOf } from './reason.ts';
export { standInsAt } from './stand-ins.ts';
