/*
 * Checks the key store with fixed keys handed in through readKey, so that no key ring of the
 * system is needed.
 */
import { expect, it } from 'vitest';
import { createKeyStore } from './key-store.ts';

const store = createKeyStore(() => Buffer.alloc(32, 7));

it('decrypts what it encrypted, and nothing that was touched or belongs to another key', () => {
  const bytes = store.encrypt('geheim ü');
  expect(bytes.includes('geheim')).toBe(false);
  // A fresh nonce for each call makes equal texts encrypt to different bytes.
  expect(store.encrypt('geheim ü').equals(bytes)).toBe(false);
  expect(store.decrypt(bytes)).toBe('geheim ü');
  // Flipping one bit at every position covers the version, nonce, tag and content in turn.
  for (let at = 0; at < bytes.length; at++) {
    const touched = Buffer.from(bytes);
    touched.writeUInt8(touched.readUInt8(at) ^ 1, at);
    expect(() => store.decrypt(touched)).toThrow();
  }
  // After the version and the nonce, 20 bytes leave 7 of the 16 that a tag needs.
  expect(() => store.decrypt(bytes.subarray(0, 20))).toThrow();
  expect(() => createKeyStore(() => Buffer.alloc(32, 8)).decrypt(bytes)).toThrow();
});

it('is unavailable without a key of the system', () => {
  const none = createKeyStore(() => undefined);
  expect(none.isAvailable()).toBe(false);
  expect(() => none.encrypt('text')).toThrow('unavailable');
});
