export { PROXY_ENV_KEYS, stripProxyEnv } from './proxy-env.ts';
