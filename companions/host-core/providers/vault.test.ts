/*
 * Checks that sealed texts open again with the key from the file, and that a wrong name, a changed
 * byte or a missing key gives null. Each createVault call begins without a key in memory, so a
 * second vault over the same file shows what was really stored.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createVault } from './vault.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vault-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

it('opens a secret only under its own name, unchanged and with its own key', () => {
  const file = join(folder, 'key');
  const sealed = createVault(file).seal('provider:a', 'sécret');
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);

  const vault = createVault(file);
  expect(vault.open('provider:a', sealed)).toBe('sécret');
  expect(vault.open('provider:b', sealed)).toBeNull();
  const changed = Buffer.from(sealed);
  changed[changed.length - 1] = (changed.at(-1) ?? 0) ^ 1;
  expect(vault.open('provider:a', changed)).toBeNull();
  expect(createVault(join(folder, 'other')).open('provider:a', sealed)).toBeNull();
});

it('sets a damaged key aside for a new one', () => {
  const file = join(folder, 'key');
  // Five bytes are no key of 32, so the first seal moves this file away and makes a new key.
  writeFileSync(file, 'short');
  const sealed = createVault(file).seal('a', 'b');
  expect(createVault(file).open('a', sealed)).toBe('b');
  expect(readFileSync(`${file}.damaged`, 'utf8')).toBe('short');
});
