/*
 * Checks that a stored draft gives back only its sound members, and that writing filters in the
 * same way. Each test puts raw text into a replaced localStorage and goes through the real read
 * and write functions.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { readConfigSyncDraft, writeConfigSyncDraft } from './draft.ts';

/**
 * Has to equal the key in draft.ts, which does not export it.
 */
const KEY = 'wexa.desktop.configSyncDraft';

/** A page whose storage holds this text. */
function storing(text: string) {
  const stored = new Map([[KEY, text]]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  return stored;
}
afterEach(() => vi.unstubAllGlobals());

// The limit is 2048 characters: the address with 2049 is dropped, the username with exactly 2048
// stays. One bad member does not cost the others.
it.each<[what: string, stored: string, draft: object]>([
  ['half a text', '{"endpoint": "htt', {}],
  ['a list', '[1]', {}],
  ['nothing at all', 'null', {}],
  [
    'an address that is too long',
    JSON.stringify({ endpoint: 'x'.repeat(2049), username: 'x'.repeat(2048) }),
    { username: 'x'.repeat(2048) },
  ],
  ['an unknown mode', '{"remoteMode": "loose", "saved": true}', { saved: true }],
  ['no choice that counts', '{"categories": {"mcp": "yes", "x": true}}', {}],
  ['one choice', '{"categories": {"mcp": false}}', { categories: { mcp: false } }],
])('takes what is sound from a draft that holds %s', (_, stored, draft) => {
  storing(stored);
  expect(readConfigSyncDraft()).toEqual(draft);
});

it('stores nothing that it would not read', () => {
  const stored = storing('');
  // The password is spread in because TypeScript would refuse it as a plain member.
  writeConfigSyncDraft({
    endpoint: 'https://dav.test',
    saved: false,
    ...{ appPassword: 'secret' },
  });
  expect(stored.get(KEY)).toBe('{"endpoint":"https://dav.test","saved":false}');
});
