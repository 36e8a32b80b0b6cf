/*
 * Checks which browser `findBrowser` chooses. Small shell scripts in temporary folders play the
 * browsers, and the environment is changed for each case and restored afterwards. The cases run on
 * Linux only, where the search goes through PATH.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { findBrowser } from './find-browser.mjs';

const folders: string[] = [];
afterEach(() => {
  vi.unstubAllEnvs();
  // `splice(0)` empties the list as it hands the folders over, so the next test doesn't remove
  // them again.
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true });
});

function folderWith(programs: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'tessary-browsers-'));
  folders.push(folder);
  for (const [name, text] of Object.entries(programs)) {
    writeFileSync(join(folder, name), text);
    // `findBrowser` passes over files that may not be executed.
    chmodSync(join(folder, name), 0o755);
  }
  return folder;
}

describe.runIf(process.platform === 'linux')('the browser', () => {
  it('is the one that was named', () => {
    vi.stubEnv('TESSARY_BROWSER', '/opt/browser');
    expect(findBrowser()).toBe('/opt/browser');
  });

  it('is one on PATH, of those that reach the folders of the user if there is one', () => {
    vi.stubEnv('TESSARY_BROWSER', '');
    // A short script that names `/snap/bin/` is what `isConfined` recognises.
    const packed = folderWith({ chromium: '#!/bin/sh\nexec /snap/bin/chromium "$@"' });
    const free = folderWith({ 'google-chrome': '#!/bin/sh\nexec /opt/chrome "$@"' });
    // The confined browser comes first in PATH and in the order of names, so only the preference
    // for a free one can pick the other.
    vi.stubEnv('PATH', [packed, free].join(delimiter));
    expect(findBrowser()).toBe(join(free, 'google-chrome'));
    vi.stubEnv('PATH', packed);
    expect(findBrowser()).toBe(join(packed, 'chromium'));
    vi.stubEnv('PATH', '');
    expect(findBrowser()).toBeUndefined();
  });
});
