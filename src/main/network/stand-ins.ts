/** Public places that the service for development has on this machine. */
const HOSTS: ReadonlySet<string> = new Set([
  'marvane.tessary.example',
  'plugins.tessary.example',
  'plugins-github.tessary.example',
  'plugins-mirror.tessary.example',
  'tides.tessary.example',
  'diary.tessary.example',
  'registry.modelcontextprotocol.io',
  'api.github.com',
  'cdn.jsdelivr.net',
  'data.jsdelivr.com',
]);

export interface StandIn {
  origin: string;
  path: string;
}

/** Finds the stand-in for an address; nothing for most. */
export type StandInFor = (url: URL) => StandIn | undefined;

/**
 * Sends requests for certain public places to the service for development, at `service`. They are
 * judged like all others before, so the addresses in the code are the real ones.
 */
export const standInsAt =
  (service: string | undefined): StandInFor =>
  ({ host, protocol, pathname, search }) =>
    service && protocol === 'https:' && HOSTS.has(host)
      ? { origin: service, path: `/hosts/${host}${pathname}${search}` }
      : undefined;
