/*
 * Turns the list into networks and lower-case names once, then tests each URL against both.
 */
import { networkOf } from './addresses.ts';

/** Says which addresses are reached without the proxy: names, their subdomains, IP networks. */
export function createProxyBypass(list: string): (url: URL) => boolean {
  const entries = list
    .split(/[\s,;]+/)
    .filter(Boolean)
    .map((entry) => entry.toLowerCase());
  const networks = entries.flatMap((entry) => networkOf(entry.replace(/^\[|\]$/g, '')) ?? []);
  return ({ hostname, host }) => {
    const name = hostname.replace(/^\[|\]$/g, '').toLowerCase();
    if (networks.some((contains) => contains(name))) return true;
    const isAddress = networkOf(name) !== undefined;
    return entries.some((entry) => {
      if (entry === '*' || entry === name || entry === host) return true;
      if (isAddress) return false;
      if (entry === '<local>') return !name.includes('.');
      // The point put back in front keeps "example.com" from matching notexample.com.
      return name.endsWith(`.${entry.replace(/^\*?\./, '')}`);
    });
  };
}
