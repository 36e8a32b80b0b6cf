/*
 * Runs `ensurePrivateFolder` on real folders in the temporary directory and compares the mode that
 * is left.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { ensurePrivateFolder } from './data-folder.ts';

it.runIf(process.platform !== 'win32').each([
  { name: 'new', before: undefined, after: 0o700 },
  { name: 'open to others', before: 0o755, after: 0o700 },
  { name: 'shared by all', before: 0o1777, after: 0o1777 },
])('a folder that is $name gets the mode $after', ({ before, after }) => {
  const parent = mkdtempSync(join(tmpdir(), 'private-'));
  const folder = join(parent, 'data');
  if (before !== undefined) {
    mkdirSync(folder);
    // The umask can take bits from the mode that `mkdirSync` gives, but not from this one.
    chmodSync(folder, before);
  }
  ensurePrivateFolder(folder);
  // Drops the file type bits and keeps the sticky bit of 0o1777.
  expect(statSync(folder).mode & 0o7777).toBe(after);
  rmSync(parent, { recursive: true });
});
