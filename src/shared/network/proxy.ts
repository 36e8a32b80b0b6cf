import { record, trimmed } from '#shared/values';
import type { Checked } from './policy.ts';

export interface NetworkProxySettings {
  mode: 'system' | 'direct' | 'custom';
  url?: string;
  /** Hosts to reach without the proxy, between commas. */
  bypass?: string;
}

const NETWORK_PROXY_MODES: readonly unknown[] = ['system', 'direct', 'custom'];
const NETWORK_PROXY_SCHEMES: readonly string[] = ['http', 'https', 'socks', 'socks5', 'socks5h'];
const PROXY_URL_MAX_LENGTH = 2048;

/** Hosts that a custom proxy leaves alone until the user says otherwise. */
export const DEFAULT_NETWORK_PROXY_BYPASS =
  'localhost,127.0.0.1,::1,<local>,10.0.0.0/8,172.16.0.0/12,192.168.0.0/16,169.254.0.0/16';

interface ProxyAddress {
  /** Lower case, without the colon. */
  scheme: string;
  host: string;
  /** null when the scheme's own is meant. */
  port: number | null;
  /** As typed, without percent-encoding; empty when there is none. */
  username: string;
  password: string;
}

export interface ProxyUrl extends ProxyAddress {
  /** The one way to write it. */
  href: string;
  isSocks: boolean;
}

export function formatProxyHref({ scheme, host, port, username, password }: ProxyAddress): string {
  const secret = password && `:${encodeURIComponent(password)}`;
  const credentials = username || password ? `${encodeURIComponent(username)}${secret}@` : '';
  const name = host.includes(':') && !host.startsWith('[') ? `[${host}]` : host;
  return `${scheme}://${credentials}${name}${port ? `:${port}` : ''}`;
}

/** The credentials as typed; nothing when they cannot be read. */
export function decodeCredentials({ username, password }: URL) {
  try {
    return { username: decodeURIComponent(username), password: decodeURIComponent(password) };
  } catch {
    return undefined;
  }
}

export function parseProxyUrl(text: unknown): Checked<ProxyUrl> {
  const fail = (error: string) => ({ ok: false as const, error });
  const typed = trimmed(text);
  if (!typed) return fail('proxy URL is required');
  if (typed.length > PROXY_URL_MAX_LENGTH) return fail('proxy URL is too long');
  if (/\s/.test(typed)) return fail('proxy URL must not contain whitespace');
  if (!URL.canParse(typed)) return fail('proxy URL is invalid');
  const url = new URL(typed);
  const scheme = url.protocol.slice(0, -1);
  if (!NETWORK_PROXY_SCHEMES.includes(scheme)) {
    return fail('proxy scheme must be http, https, socks, socks5, or socks5h');
  }
  if (!url.hostname) return fail('proxy URL must include a host');
  const port = url.port === '' ? null : Number(url.port);
  if (port === 0) return fail('proxy port must be between 1 and 65535');
  const credentials = decodeCredentials(url);
  if (!credentials) return fail('proxy credentials are invalid');
  const address = { scheme, host: url.hostname, port, ...credentials };
  const isSocks = scheme.startsWith('socks');
  return { ok: true, value: { href: formatProxyHref(address), ...address, isSocks } };
}

const isNetworkProxyMode = (value: unknown): value is NetworkProxySettings['mode'] =>
  NETWORK_PROXY_MODES.includes(value);

/** Stored settings as they count; an address that cannot be read stays for the user to mend. */
export function normalizeNetworkProxy(value: unknown): NetworkProxySettings {
  const stored = record(value) ?? {};
  const settings: NetworkProxySettings = {
    mode: isNetworkProxyMode(stored.mode) ? stored.mode : 'system',
  };
  const parsed = parseProxyUrl(stored.url);
  const url = parsed.ok ? parsed.value.href : trimmed(stored.url);
  const bypass = trimmed(stored.bypass);
  if (url) settings.url = url;
  if (bypass) settings.bypass = bypass;
  return settings;
}

/** Settings to be stored. Only a custom proxy keeps its address. */
export function validateNetworkProxy(value: unknown): Checked<NetworkProxySettings> {
  const { mode, url, bypass } = normalizeNetworkProxy(value);
  if (mode !== 'custom') return { ok: true, value: { mode } };
  const parsed = parseProxyUrl(url);
  if (!parsed.ok) return parsed;
  const custom = { mode, url: parsed.value.href };
  return { ok: true, value: bypass ? { ...custom, bypass } : custom };
}
