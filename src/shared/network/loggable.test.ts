import { expect, it } from 'vitest';
import { loggableUrl } from './loggable.ts';

it.each([
  ['https://me:secret@example.com:8443/a/b?key=secret#secret', 'https://example.com:8443/a/b'],
  ['wss://example.com/?token=secret', 'wss://example.com/'],
  ['https://me:secret@exa mple.com/a?key=secret', 'https://exa mple.com/a'],
  ['javascript:alert(1)', 'javascript:alert(1)'],
  [undefined, 'undefined'],
])('logs %s as %s', (address, logged) => {
  expect(loggableUrl(address)).toBe(logged);
});
