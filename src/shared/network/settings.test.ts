import { expect, it } from 'vitest';
import {
  inspectHeaderValue,
  isRelaxedNetworkPolicy,
  normalizeNetworkProxy,
  normalizeProviderHeaders,
  parseProxyUrl,
  validateNetworkPolicy,
  validateNetworkProxy,
} from './index.ts';

it.each([
  [' ', 'proxy URL is required'],
  [`http://${'h'.repeat(2050)}`, 'proxy URL is too long'],
  ['http://a b', 'proxy URL must not contain whitespace'],
  ['proxy:port:x//', 'proxy scheme must be http, https, socks, socks5, or socks5h'],
  ['10.0.0.1:8080', 'proxy URL is invalid'],
  ['http://host:70000', 'proxy URL is invalid'],
  ['socks5://', 'proxy URL must include a host'],
  ['http://host:0', 'proxy port must be between 1 and 65535'],
  ['http://%zz@host', 'proxy credentials are invalid'],
])('refuses the proxy %s: %s', (text, error) => {
  expect(parseProxyUrl(text)).toEqual({ ok: false, error });
});

it.each([
  ['HTTP://Host:80/path', { href: 'http://host', port: null, isSocks: false }],
  [
    'socks5h://u%40x:p%3A@host:1080',
    { href: 'socks5h://u%40x:p%3A@host:1080', username: 'u@x', password: 'p:', isSocks: true },
  ],
  ['http://u@[::1]:3128', { href: 'http://u@[::1]:3128', port: 3128 }],
])('reads the proxy %s', (text, value) => {
  expect(parseProxyUrl(text)).toMatchObject({ ok: true, value });
});

it.each([
  [undefined, { mode: 'system' }, { mode: 'system' }],
  [
    { mode: 'direct', url: 'http://host/' },
    { mode: 'direct', url: 'http://host' },
    { mode: 'direct' },
  ],
  [
    { mode: 'custom', url: ' half ', bypass: ' ' },
    { mode: 'custom', url: 'half' },
    'proxy URL is invalid',
  ],
  [{ mode: 'custom' }, { mode: 'custom' }, 'proxy URL is required'],
  [
    { mode: 'custom', url: 'http://host/', bypass: ' a ' },
    { mode: 'custom', url: 'http://host', bypass: 'a' },
    { mode: 'custom', url: 'http://host', bypass: 'a' },
  ],
])('the proxy settings %j read as %j and are stored as %j', (stored, read, written) => {
  expect(normalizeNetworkProxy(stored)).toEqual(read);
  const checked = validateNetworkProxy(stored);
  expect(checked.ok ? checked.value : checked.error).toEqual(written);
});

it.each([
  [undefined, { mode: 'relaxed' }],
  [{ mode: 'strict', insecureNoticeAcknowledged: false }, { mode: 'strict' }],
  [{ allowInsecureUserEndpoints: false }, { mode: 'strict' }],
  [{ insecureNoticeAcknowledged: true }, { mode: 'relaxed', insecureNoticeAcknowledged: true }],
  [[], 'networkPolicy must be an object'],
  [{ mode: 'open' }, 'networkPolicy.mode must be relaxed or strict'],
  [{ insecureNoticeAcknowledged: 1 }, 'insecureNoticeAcknowledged must be a boolean'],
])('the policy %j is stored as %j', (value, stored) => {
  const checked = validateNetworkPolicy(value);
  expect(checked.ok ? checked.value : checked.error).toEqual(stored);
});

it('is relaxed unless the settings say otherwise', () => {
  expect(isRelaxedNetworkPolicy({ networkPolicy: { mode: 'strict' } })).toBe(false);
  expect(isRelaxedNetworkPolicy({ networkPolicy: 'strict' })).toBe(true);
});

it.each([
  [' ａ１　ｂ ', { value: 'a1 b', folded: true }],
  ['café', { value: 'café', folded: false }],
  [' a中', { value: 'a中', folded: false, fault: { index: 1, codePoint: 0x4e2d } }],
  ['😀', { value: '😀', folded: false, fault: { index: 0, codePoint: 0xd83d } }],
  ['a\nb', { value: 'a\nb', folded: false, fault: { index: 1, codePoint: 10 } }],
])('the header value %j', (raw, inspected) => {
  expect(inspectHeaderValue(raw)).toEqual(inspected);
});

it('keeps the headers that a provider can be sent', () => {
  const headers = {
    'X-Title': 'old',
    'x-title': ' new ',
    Authorization: 'Bearer x',
    'X-Länge': 'x',
    '-x': 'x',
    'X-Empty': ' ',
    'X-Number': 5,
    'X-Long': 'x'.repeat(4097),
    'X-Text': '中',
  };
  expect(normalizeProviderHeaders(headers)).toEqual({ 'x-title': 'new' });
  const many = Object.fromEntries(Array.from({ length: 40 }, (_, n) => [`X-${n}`, 'x']));
  expect(Object.keys(normalizeProviderHeaders(many))).toHaveLength(32);
});
