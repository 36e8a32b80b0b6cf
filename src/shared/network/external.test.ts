/*
 * Checks which addresses may leave for the browser or mail program, and in what spelling.
 */
import { expect, it } from 'vitest';
import { isAllowedHttpUrl, parseAllowedExternalUrl } from './index.ts';

// Mail fields are matched as written, so "%61ttach" is dropped although it decodes to "attach".
// The tab inside a host is refused because a URL parser would silently remove it.
it.each([
  ['\n HTTPS://Example.COM \uFEFF', 'https://example.com/'],
  ['http://example.com:80/a b?q="x"', 'http://example.com/a%20b?q=%22x%22'],
  ['mailto:a@example.com?subject=a b', 'mailto:a@example.com?subject=a%20b'],
  [
    'mailto:a@example.com?attach=/etc/passwd&CC=b@example.com',
    'mailto:a@example.com?CC=b@example.com',
  ],
  ['mailto:a@example.com?%61ttach=/etc/passwd#x', 'mailto:a@example.com'],
  ['http:example.com', undefined],
  ['https:/example.com', undefined],
  ['https:\\\\example.com', undefined],
  ['https://exa\tmple.com', undefined],
  ['https://', undefined],
  ['mailto:', undefined],
  ['mailto:?subject=a', undefined],
  ['file:///etc/passwd', undefined],
  ['javascript:alert(1)', undefined],
  ['example.com', undefined],
  ['', undefined],
  [null, undefined],
])('%j may be opened as %j', (address, opened) => {
  expect(parseAllowedExternalUrl(address)).toBe(opened);
  // A mailto address opens but is no web page, so false is expected there too.
  expect(isAllowedHttpUrl(address)).toBe(opened?.startsWith('http') ?? false);
});
