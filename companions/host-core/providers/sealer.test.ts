/*
 * Checks the sealer against real key files in a temporary folder and against a key store kept in
 * memory. Each new sealer over the same file stands for a new start of the program, which knows
 * only what the file and the key store hold. Tests with a key store use fake timers, because the
 * sealer delays moving its key, limits its wait and spaces out its questions.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { KeyStore } from './key-store.ts';
import { createSealer } from './sealer.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sealer-'));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

it('opens a secret only under its own name, unchanged and with its own key', () => {
  const file = join(folder, 'key');
  const sealed = createSealer(file).seal('provider:a', 'sécret');
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);

  const sealer = createSealer(file);
  expect(sealer.open('provider:a', sealed)).toBe('sécret');
  expect(sealer.open('provider:b', sealed)).toBeNull();
  // A copy, so that the sealed original stays intact. The sealed text ends with the encrypted
  // body, and one flipped bit there makes the check of the tag fail.
  const changed = Buffer.from(sealed);
  changed[changed.length - 1] = (changed.at(-1) ?? 0) ^ 1;
  expect(sealer.open('provider:a', changed)).toBeNull();
  expect(createSealer(join(folder, 'other')).open('provider:a', sealed)).toBeNull();
});

it('sets a damaged key aside for a new one', () => {
  const file = join(folder, 'key');
  writeFileSync(file, 'short');
  const sealed = createSealer(file).seal('a', 'b');
  expect(createSealer(file).open('a', sealed)).toBe('b');
  expect(readFileSync(`${file}.damaged`, 'utf8')).toBe('short');
});

/** A key store that can be locked, or hang. */
function createKeyStore() {
  const entries = new Map<string, string>();
  const state = { mood: 'open' as 'open' | 'locked' | 'hanging' };
  const answer = async () => {
    // This promise never settles, so the caller gets neither a value nor an error.
    if (state.mood === 'hanging') await new Promise(() => {});
    if (state.mood === 'locked') throw new Error('locked');
  };
  const keyStore: KeyStore = {
    async read(name) {
      await answer();
      // Null says that the store is open but lacks the entry, which the sealer takes as a lost
      // key.
      return entries.get(name) ?? null;
    },
    async keep(name, value) {
      await answer();
      entries.set(name, value);
    },
  };
  return { entries, state, keyStore };
}

it('moves its key to a key store that works, and waits for one that does not open', async () => {
  // Has to come before the first sealer, which sets its timers as soon as it has a key.
  vi.useFakeTimers();
  const file = join(folder, 'key');
  const { entries, state, keyStore } = createKeyStore();
  state.mood = 'locked';
  const sealed = createSealer(file, keyStore).seal('a', 'secret');
  await vi.advanceTimersByTimeAsync(10_000);
  // The move was tried after 5 seconds and failed, so the file still holds the 32 raw bytes.
  expect(readFileSync(file)).toHaveLength(32);

  state.mood = 'open';
  // Read before the move, which replaces the file's content by the name of the entry.
  const key = readFileSync(file).toString('base64');
  expect(createSealer(file, keyStore).open('a', sealed)).toBe('secret');
  await vi.advanceTimersByTimeAsync(10_000);
  expect([...entries.values()]).toEqual([key]);
  expect(readFileSync(file, 'utf8')).toMatch(/^{"keyStoreEntry":/);

  for (const mood of ['hanging', 'locked'] as const) {
    state.mood = mood;
    const sealer = createSealer(file, keyStore);
    // Taken before the clock moves, since opening() gives nothing once the wait is over. With a
    // hanging store, only the limit of 3 seconds ends it.
    const opening = sealer.opening();
    await vi.advanceTimersByTimeAsync(3000);
    await opening;
    expect(sealer.mayOpen('a', sealed)).toBe(true);
    expect(() => sealer.open('a', sealed)).toThrow('key store');
    expect(() => sealer.seal('b', 'new')).toThrow('key store');
    // A question without an answer is never over, so this sealer would not ask again.
    if (mood === 'hanging') continue;
    state.mood = 'open';
    await vi.advanceTimersByTimeAsync(15_000);
    // By now 18 seconds have passed since the first question, more than the 15 that a retry needs.
    // This call asks again but still throws, as the answer comes later.
    expect(() => sealer.open('a', sealed)).toThrow('key store');
    await vi.advanceTimersByTimeAsync(0);
    expect(sealer.open('a', sealed)).toBe('secret');
  }
});

it('begins anew only when the key store has lost the key', async () => {
  vi.useFakeTimers();
  const file = join(folder, 'key');
  const { entries, keyStore } = createKeyStore();
  const sealed = createSealer(file, keyStore).seal('a', 'secret');
  await vi.advanceTimersByTimeAsync(10_000);
  entries.clear();
  const sealer = createSealer(file, keyStore);
  await sealer.opening();
  expect(sealer.open('a', sealed)).toBeNull();
  expect(sealer.mayOpen('a', sealed)).toBe(false);
  // Sealing makes a new key, since the old one is known to be lost.
  expect(sealer.open('a', sealer.seal('a', 'new'))).toBe('new');
});
