/*
 * Checks the address rules by tables: a row gives an input and the verdicts it must get, and rows
 * share no state. The inputs widen from bare IP literals to hostnames, whole URLs and proxy lists.
 * Several sit on the edge of a network, so a changed prefix length shows up here.
 */
import { expect, it } from 'vitest';
import {
  classifyIpLiteral,
  classifyProxyRoute,
  isAcceptableUserEndpointAddress,
  isCloudMetadataAddress,
  isPublicHostname,
  isPublicHttpsUrl,
  isSafeUserEndpointUrl,
  isUserSuppliedHostname,
} from './index.ts';

it.each([
  [
    'invalid',
    ['', '1.2.3', '1.2.3.256', '01.2.3.4', '1.2.3.4.', '[::1]', '::1%eth0', 'localhost', 5],
  ],
  [
    'invalid',
    [':::', '1::2::3', '1:2:3:4:5:6:7', '1:2:3:4:5:6:7::8', '::1.2.3', '::1.2.3.4:5', 'g::'],
  ],
  ['unspecified', ['0.0.0.0', '0.9.9.9', '::', '0:0:0:0:0:0:0:0']],
  [
    'private',
    ['10.1.2.3', '172.31.255.255', '192.168.0.1', '::ffff:10.0.0.1', '::ffff:a00:1', '::a00:1'],
  ],
  ['cgnat', ['100.64.0.1', '100.127.255.255']],
  ['loopback', ['127.0.0.1', '127.9.9.9', '::1']],
  ['link-local', ['169.254.0.1', 'fe80::1', 'FEBF::1']],
  ['ula', ['fc00::', 'fdff::1']],
  ['site-local', ['fec0::1', 'feff::1']],
  ['multicast', ['224.0.0.1', '239.1.1.1', 'ff02::1']],
  ['reserved', ['240.0.0.1', '255.255.255.255', '192.0.0.8', '192.88.99.1', '192.175.48.1']],
  ['reserved', ['64:ff9b::8.8.8.8', '64:ff9b:1::1', '100::1', '2001::1', '2001:1f::', '2002::1']],
  ['documentation', ['192.0.2.1', '198.51.100.1', '203.0.113.1', '2001:db8::1', '3fff:fff::1']],
  ['benchmark', ['198.18.0.1', '198.19.255.255', '2001:2::1']],
  ['private', ['2606:4700::10.0.0.1']],
  [
    'public',
    ['8.8.8.8', '100.128.0.1', '172.32.0.1', '2606:4700::1', '2001:4860::1', '2001:2:1::1'],
  ],
])('%s: %j', (kind, literals) => {
  // Pairs instead of bare kinds, so that a failure names the literal.
  expect(literals.map((literal) => [literal, classifyIpLiteral(literal)])).toEqual(
    literals.map((literal) => [literal, kind]),
  );
});

// In hex a9fe is 169.254, so "::a9fe:a9fe" is the first address again.
it.each([
  ['169.254.169.254', true],
  ['[::ffff:169.254.169.254]', true],
  ['::a9fe:a9fe', true],
  ['FD00:0EC2:0::254', true],
  ['fd00:ec2::253', false],
  ['169.254.169.253', false],
])('%s hands out cloud credentials: %s', (address, metadata) => {
  expect(isCloudMetadataAddress(address)).toBe(metadata);
});

it.each([
  ['example.com.', true, true],
  ['cafe', true, true],
  ['8.8.8.8', true, true],
  ['[2606:4700::1]', true, true],
  ['localhost', false, true],
  ['printer.local', false, true],
  ['localhosting.com', true, true],
  ['192.168.1.9', false, true],
  ['[::1]', false, true],
  ['0x7f000001', false, true],
  ['0x7f.1', false, true],
  ['198.18.0.1', false, false],
  ['0xa9fea9fe', false, false],
  ['metadata.google.internal.', false, false],
  ['face.1', false, false],
  ['[::1', false, false],
  ['', false, false],
  [undefined, false, false],
])('the host %j is public: %s, and may be an endpoint: %s', (host, isPublic, endpoint) => {
  expect(isPublicHostname(host)).toBe(isPublic);
  expect(isUserSuppliedHostname(host)).toBe(endpoint);
});

// The relaxed option admits plain http and nothing more: a URL with a user and password stays
// refused.
it.each([
  ['https://example.com/v1', true, true, true],
  ['https://127.0.0.1:8080', false, true, true],
  ['http://example.com', false, false, true],
  ['https://me:pw@example.com', false, false, false],
  ['ftp://example.com', false, false, false],
  ['example.com', false, false, false],
])('the address %s is public: %s, safe: %s, safe when relaxed: %s', (url, open, safe, relaxed) => {
  expect(isPublicHttpsUrl(url)).toBe(open);
  expect(isSafeUserEndpointUrl(url)).toBe(safe);
  expect(isSafeUserEndpointUrl(url, { allowInsecureHttp: true })).toBe(relaxed);
});

it('lets proxies hand out addresses that nobody has', () => {
  expect(isAcceptableUserEndpointAddress('198.18.0.1', 'benchmark', 'proxied')).toBe(true);
  // The same address fails once the route is not known to be proxied.
  expect(isAcceptableUserEndpointAddress('198.18.0.1', 'benchmark', 'unknown')).toBe(false);
});

// One DIRECT among proxies makes the route unknown, since the request might then go out without a
// proxy.
it.each([
  ['DIRECT', 'direct'],
  ['PROXY a:1; SOCKS5 b:2, HTTPS c:3;', 'proxied'],
  ['PROXY a:1; DIRECT', 'unknown'],
  ['PROXY', 'unknown'],
  [' ; ', 'unknown'],
  [undefined, 'unknown'],
])('the proxy list %j means %s', (list, route) => {
  expect(classifyProxyRoute(list)).toBe(route);
});
