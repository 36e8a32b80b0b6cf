/*
 * Runs a pinned package through npm in a child process that writes straight to this program's
 * terminal.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter, dirname } from 'node:path';
import process from 'node:process';

const SUITE = '@modelcontextprotocol/conformance@0.1.16';

/** Runs the protocol's conformance suite, which npm fetches. Answers its exit code. */
export async function runSuite(...args: string[]): Promise<number> {
  // The running Node's folder leads the PATH, so the suite runs on the same Node.
  const suite = spawn(
    'npm',
    ['exec', '--yes', `--package=${SUITE}`, '--', 'conformance', ...args],
    {
      stdio: 'inherit',
      env: {
        ...process.env,
        PATH: `${dirname(process.execPath)}${delimiter}${process.env.PATH}`,
      },
    },
  );
  // A signal leaves no status, which counts as 1.
  const [status] = await once(suite, 'close');
  return status ?? 1;
}
