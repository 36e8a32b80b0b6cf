/*
 * Decides which hosts a plugin may reach. `parseNetDomains` turns the raw list into normalized
 * entries, and the URL tests compare a parsed address with them through `isNetHostAllowed`. That
 * comparison normalizes the host but not the entries, so it needs the list as `parseNetDomains`
 * returns it.
 */
import { classifyIpLiteral, isCloudMetadataHost } from '#shared/network';
import { each, firstFault, isFilled, optional } from './rules.ts';

const HOSTNAME = /^[a-z0-9]([a-z0-9-]*[a-z0-9])?(\.[a-z0-9]([a-z0-9-]*[a-z0-9])?)*$/;

const normalize = (entry: unknown) => String(entry).trim().toLowerCase();
const withoutWildcard = (entry: string) => entry.replace(/^\*\./, '');

/**
 * `isFilled` has to come first: `normalize` makes a text of anything, and the number 1 would pass
 * as the hostname "1".
 */
const domainsError = (raw: unknown) =>
  firstFault(raw, [
    ['', optional(Array.isArray), 'net.domains must be an array'],
    [
      '',
      each('', () => [
        ['', isFilled, 'net.domains entries must be non-empty strings'],
        [
          '',
          (entry) => normalize(entry) !== '*',
          'net.domains must not contain "*"; list the hosts you call',
        ],
        [
          '',
          (entry) => !/[:/?#]/.test(normalize(entry)),
          (entry) => `net.domains entry must be a bare hostname: ${entry}`,
        ],
        [
          '',
          (entry) => HOSTNAME.test(withoutWildcard(normalize(entry))),
          (entry) => `net.domains entry is not a valid hostname: ${entry}`,
        ],
      ]),
    ],
  ]);

/**
 * Reads `net.domains` of a manifest. What comes out is trimmed and in lower case, as the tests below
 * want it.
 */
export function parseNetDomains(
  raw: unknown,
): { ok: true; domains: string[] } | { ok: false; error: string } {
  const error = domainsError(raw);
  if (error !== undefined) return { ok: false, error };
  // What is no array here was left out of the manifest; the empty list that results admits no
  // host.
  const entries: unknown[] = Array.isArray(raw) ? raw : [];
  return { ok: true, domains: [...new Set(entries.map(normalize))] };
}

/** "*.example.com" admits "example.com" as well; any other entry admits itself alone. */
export function isNetHostAllowed(host: string, domains: readonly string[]): boolean {
  // "api.example.com." with its closing dot names the same host, while entries never end in one.
  const name = normalize(host).replace(/\.$/, '');
  return (
    name !== '' &&
    domains.some((entry) => {
      const domain = withoutWildcard(entry);
      // `domain !== entry` holds for wildcard entries alone. The dot before the domain keeps
      // "eviltides.dk" out of "*.tides.dk".
      return name === domain || (domain !== entry && name.endsWith(`.${domain}`));
    })
  );
}

const urlTest =
  (...protocols: string[]) =>
  (url: string, domains: readonly string[]): boolean => {
    const parsed = URL.parse(url);
    return (
      parsed !== null &&
      protocols.includes(parsed.protocol) &&
      isNetHostAllowed(parsed.hostname, domains)
    );
  };

export const isNetUrlAllowed = urlTest('http:', 'https:');
export const isNetSocketUrlAllowed = urlTest('ws:', 'wss:');

/** Whether a domain leads to this machine, or to where clouds hand out credentials. */
export function isLocalNetDomain(entry: string): boolean {
  // The dot goes first, then the wildcard: "*.localhost." becomes "localhost".
  const host = withoutWildcard(normalize(entry).replace(/\.$/, ''));
  return (
    /^(?:.*\.)?localhost$/.test(host) ||
    isCloudMetadataHost(host) ||
    ['loopback', 'link-local', 'unspecified'].includes(classifyIpLiteral(host))
  );
}
