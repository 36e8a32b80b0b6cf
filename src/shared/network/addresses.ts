import { withoutEnd } from '#shared/values';

/** The purposes of IP addresses. */
export const ADDRESS_KINDS = [
  'invalid',
  'unspecified',
  'private',
  'cgnat',
  'loopback',
  'link-local',
  'ula',
  'site-local',
  'multicast',
  'reserved',
  'documentation',
  'benchmark',
  'public',
] as const;
export type AddressKind = (typeof ADDRESS_KINDS)[number];

/** The dotted literal as a number; null for any other spelling. */
export function parseIpv4(text: string): number | null {
  const parts = text.split('.');
  if (parts.length !== 4 || parts.some((part) => !/^(?:0|[1-9]\d{0,2})$/.test(part))) return null;
  const octets = parts.map(Number);
  return octets.some((octet) => octet > 255)
    ? null
    : octets.reduce((value, octet) => value * 256 + octet, 0);
}

export function dottedIpv4(value: number): string {
  return [24, 16, 8, 0].map((shift) => (value >>> shift) & 255).join('.');
}

export interface Ipv6Literal {
  /** Eight groups of 16 bits. */
  groups: number[];
  /** The end of the literal, when it was written with dots. */
  ipv4?: number;
}

/** The groups of one side of "::". */
function parseGroups(text: string): number[] | null {
  if (text === '') return [];
  const groups = text.split(':');
  return groups.every((group) => /^[\da-f]{1,4}$/i.test(group))
    ? groups.map((group) => Number.parseInt(group, 16))
    : null;
}

export function parseIpv6(text: string): Ipv6Literal | null {
  const dotted = /^(.*:)([^:]*\..*)$/.exec(text);
  const ipv4 = dotted?.[2] === undefined ? undefined : parseIpv4(dotted[2]);
  if (ipv4 === null) return null;
  const plain =
    ipv4 === undefined
      ? text
      : `${dotted?.[1]}${(ipv4 >>> 16).toString(16)}:${(ipv4 & 0xffff).toString(16)}`;

  const sides = plain.split('::').map(parseGroups);
  const [head, tail] = sides;
  if (sides.length > 2 || !head || tail === null) return null;
  const missing = 8 - head.length - (tail?.length ?? 0);
  if (tail ? missing < 1 : missing !== 0) return null;
  const groups = [...head, ...Array<number>(missing).fill(0), ...(tail ?? [])];
  return ipv4 === undefined ? { groups } : { groups, ipv4 };
}

/** A network as "address/bits", in groups of the same size as the addresses it is held against. */
function network(groups: number[], groupBits: number, bits: number) {
  return (address: number[]) =>
    groups.every((group, index) => {
      const ignored = Math.min(groupBits, Math.max(0, groupBits * (index + 1) - bits));
      return Math.floor((address[index] ?? 0) / 2 ** ignored) === Math.floor(group / 2 ** ignored);
    });
}

/**
 * Tells the addresses of a network written as "10.0.0.0/8"; an address by itself is a network of
 * one. Nothing for a text that is neither.
 */
export function networkOf(text: string): ((address: string) => boolean) | undefined {
  const [literal = '', length] = text.split('/');
  const ipv4 = parseIpv4(literal);
  const groups = ipv4 === null ? parseIpv6(literal)?.groups : [ipv4];
  if (!groups) return undefined;
  const width = ipv4 === null ? 128 : 32;
  const bits = length === undefined ? width : Number(length);
  if (!Number.isInteger(bits) || bits < 0 || bits > width) return undefined;
  const contains = network(groups, width / groups.length, bits);
  return (address) => {
    const value = parseIpv4(address);
    if (ipv4 !== null) return value !== null && contains([value]);
    const other = value === null ? parseIpv6(address)?.groups : undefined;
    return other !== undefined && contains(other);
  };
}

type Networks = [kind: AddressKind, contains: (address: number[]) => boolean][];

const networks = (
  table: [AddressKind, ...string[]][],
  parse: (address: string) => number[],
  groupBits: number,
): Networks =>
  table.flatMap(([kind, ...texts]) =>
    texts.map((text): Networks[number] => {
      const [address = '', bits] = text.split('/');
      return [kind, network(parse(address), groupBits, Number(bits))];
    }),
  );

const IPV4_NETWORKS = networks(
  [
    ['unspecified', '0.0.0.0/8'],
    ['private', '10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16'],
    ['cgnat', '100.64.0.0/10'],
    ['loopback', '127.0.0.0/8'],
    ['link-local', '169.254.0.0/16'],
    ['multicast', '224.0.0.0/4'],
    ['reserved', '240.0.0.0/4', '192.0.0.0/24', '192.31.196.0/24', '192.52.193.0/24'],
    ['reserved', '192.88.99.0/24', '192.175.48.0/24'],
    ['documentation', '192.0.2.0/24', '198.51.100.0/24', '203.0.113.0/24'],
    ['benchmark', '198.18.0.0/15'],
  ],
  (address) => [parseIpv4(address) ?? 0],
  32,
);

const IPV6_NETWORKS = networks(
  [
    ['ula', 'fc00::/7'],
    ['link-local', 'fe80::/10'],
    ['site-local', 'fec0::/10'],
    ['multicast', 'ff00::/8'],
    // Translated, tunnelled and identifier addresses: what lies behind them is anybody's guess.
    ['reserved', '64:ff9b::/96', '64:ff9b:1::/48', '100::/64', '2001::/32'],
    ['benchmark', '2001:2::/48'],
    ['reserved', '2001:10::/28', '2001:20::/28', '2002::/16'],
    ['documentation', '2001:db8::/32', '3fff::/20'],
  ],
  (address) => parseIpv6(address)?.groups ?? [],
  16,
);

const kindIn = (table: Networks, address: number[]) =>
  table.find(([, contains]) => contains(address))?.[0] ?? 'public';

export function classifyIpv4(value: number): AddressKind {
  return kindIn(IPV4_NETWORKS, [value]);
}

/** The IPv4 address that an IPv6 one maps to or is compatible with. */
function embeddedIpv4({ groups }: Ipv6Literal): number | undefined {
  const [high = 0, low = 0] = groups.slice(6);
  const maps = groups.slice(0, 5).every((group) => group === 0);
  return maps && (groups[5] === 0 || groups[5] === 0xffff) ? high * 0x10000 + low : undefined;
}

/** "invalid" for all that is no IP literal, a bracketed one included. */
export function classifyIpLiteral(text: unknown): AddressKind {
  if (typeof text !== 'string') return 'invalid';
  const ipv4 = parseIpv4(text);
  if (ipv4 !== null) return classifyIpv4(ipv4);
  const ipv6 = parseIpv6(text);
  if (!ipv6) return 'invalid';
  const embedded = embeddedIpv4(ipv6);
  if (embedded === 0) return 'unspecified';
  if (embedded === 1 && ipv6.groups[5] === 0) return 'loopback';
  if (embedded !== undefined) return classifyIpv4(embedded);
  const kind = kindIn(IPV6_NETWORKS, ipv6.groups);
  return kind === 'public' && ipv6.ipv4 !== undefined ? classifyIpv4(ipv6.ipv4) : kind;
}

/** Addresses at which clouds hand out credentials to any program inside. */
const CLOUD_METADATA_ADDRESSES = ['169.254.169.254', '100.100.100.200', 'fd00:ec2::254'];
const CLOUD_METADATA_HOSTNAMES = ['metadata.google.internal', 'metadata', 'instance-data'];
const METADATA_IPV6 = new Set(
  CLOUD_METADATA_ADDRESSES.map((address) => parseIpv6(address)?.groups.join()),
);

/** The host without brackets, trailing points and capitals. */
export function bareHostname(host: string): string {
  return withoutEnd(host.trim().toLowerCase(), '.').replace(/^\[(.*)\]$/, '$1');
}

/** In any spelling, also inside an IPv6 address. */
export function isCloudMetadataAddress(text: string): boolean {
  const address = bareHostname(text);
  if (CLOUD_METADATA_ADDRESSES.includes(address)) return true;
  const ipv6 = parseIpv6(address);
  if (!ipv6) return false;
  const embedded = embeddedIpv4(ipv6);
  return embedded === undefined
    ? METADATA_IPV6.has(ipv6.groups.join())
    : CLOUD_METADATA_ADDRESSES.includes(dottedIpv4(embedded));
}

export function isCloudMetadataHost(host: string): boolean {
  return CLOUD_METADATA_HOSTNAMES.includes(bareHostname(host)) || isCloudMetadataAddress(host);
}
