/*
 * Puts both readers through the same temporary folder of real files, links and a pipe, so that
 * they must agree on limits and refusals.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { readRegularFile, readRegularFileSync } from './regular-file.ts';

function folderWithFiles() {
  const folder = mkdtempSync(join(tmpdir(), 'regular-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'file'), 'words');
  execFileSync('mkfifo', [join(folder, 'pipe')]);
  symlinkSync('/dev/zero', join(folder, 'device'));
  symlinkSync('file', join(folder, 'link'));
  return folder;
}

// The async wrapper turns what the synchronous reader throws into a rejection, which `rejects`
// needs.
it.each([
  ['one after the other', readRegularFile],
  ['at once', async (path: string, maxBytes: number) => readRegularFileSync(path, maxBytes)],
])('reads what ends, and nothing else: %s', async (_, read) => {
  const folder = folderWithFiles();
  expect(await read(join(folder, 'link'), 5)).toEqual({
    bytes: Buffer.from('words'),
    isWhole: true,
  });
  // With a limit of 4, the readers ask for 5 bytes: the fifth is cut off, but shows that the file
  // went on.
  expect(await read(join(folder, 'file'), 4)).toEqual({
    bytes: Buffer.from('word'),
    isWhole: false,
  });
  for (const name of ['pipe', 'device', '.']) {
    await expect(read(join(folder, name), 5)).rejects.toMatchObject({ errorCode: 'UNSUPPORTED' });
  }
  // A missing file keeps the system's own code instead of "UNSUPPORTED".
  await expect(read(join(folder, 'gone'), 5)).rejects.toMatchObject({ code: 'ENOENT' });
});
