// Apart, since only requests through a proxy need it.
export { fetch, ProxyAgent } from 'undici';
