import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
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
  expect(() => vault.open('provider:b', sealed)).toThrow('enter it again');
  const changed = Buffer.from(sealed);
  changed[changed.length - 1] = (changed.at(-1) ?? 0) ^ 1;
  expect(() => vault.open('provider:a', changed)).toThrow('enter it again');
  expect(() => createVault(join(folder, 'other')).open('provider:a', sealed)).toThrow();
});

it('makes no new key in the place of a damaged one', () => {
  const file = join(folder, 'key');
  writeFileSync(file, 'short');
  expect(() => createVault(file).seal('a', 'b')).toThrow('is no key');
});
