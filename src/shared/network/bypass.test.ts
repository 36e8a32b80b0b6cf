/*
 * Runs one bypass list against one URL per row, covering names, ports, networks and wildcards.
 */
import { expect, it } from 'vitest';
import { createProxyBypass } from './bypass.ts';

it.each([
  ['localhost,<local>', 'http://localhost:80', true],
  ['<local>', 'https://intranet/v1', true],
  ['<local>', 'https://example.com', false],
  ['example.com', 'https://api.example.com', true],
  ['*.example.com', 'https://api.example.com', true],
  ['example.com', 'https://notexample.com', false],
  ['example.com:8080', 'http://example.com:8080', true],
  ['example.com:8080', 'http://example.com', false],
  ['10.0.0.0/8, nonsense/99', 'http://10.1.2.3', true],
  ['10.0.0.0/8', 'http://11.1.2.3', false],
  ['::1', 'http://[::1]:3000', true],
  ['fd00::/8', 'http://[fd12::1]', true],
  ['10.0.0.0/8', 'http://[::a01:203]', false],
  ['*', 'https://example.com', true],
  ['*', 'http://127.0.0.1', true],
  ['', 'https://example.com', false],
])('with %j, %s goes without the proxy: %s', (list, url, bypassed) => {
  expect(createProxyBypass(list)(new URL(url))).toBe(bypassed);
});
