import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';

/**
 * One temporary folder for a whole run: programs that a test has ended, or killed, may leave files
 * behind after the test has cleaned up.
 */
export default function useRunFolder(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'run-'));
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder;
  return () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    } catch (error) {
      // Somebody still writes there, which says nothing about the tests.
      console.warn(`${folder} is left behind: ${error}`);
    }
  };
}
