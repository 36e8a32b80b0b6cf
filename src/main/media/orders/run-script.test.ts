/*
 * Checks how a running script is ended, with a shell in place of Python. The shell answers the
 * version probe with success, then runs the commands of the test, so real processes, signals and
 * pipes are used.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { runPlatformMediaCli } from './run-script.ts';

const cwd = mkdtempSync(join(tmpdir(), 'media-script-'));
afterAll(() => rmSync(cwd, { recursive: true }));

/** Runs shell commands in place of the script. */
const run = (commands: string, timeoutMs = 60_000) =>
  runPlatformMediaCli({
    script: 'desktop.py',
    python: ['sh', '-c', `case "$*" in *version_info*) exit;; esac; ${commands}`, 'python'],
    apiKey: 'secret',
    network: { withHttpProxy: (run) => run({}) },
    request: { script: 'image', args: [] },
    cwd,
    signal: new AbortController().signal,
    timeoutMs,
  });

// `wait` returns as soon as the trapped signal comes, so the receipt is written within the grace
// period.
it('lets a script that takes too long write down how far it has come', async () => {
  const result = await run("trap 'echo stopped > receipt; exit' TERM; sleep 60 & wait", 200);
  expect(result.interrupted).toBe('TIMEOUT');
  expect(readFileSync(join(cwd, 'receipt'), 'utf8')).toBe('stopped\n');
});

// With TERM ignored, only the forced end after the grace period stops it. The 3,000,000 bytes
// exceed the limit of 2 MiB (2,097,152), and the pause lets `begun` arrive first.
it('ends a script that does not listen, and keeps what came before too much output', async () => {
  const result = await run(
    "trap '' TERM; echo begun; sleep 0.2; head -c 3000000 /dev/zero; sleep 60",
  );
  expect(result.interrupted).toBe('OUTPUT_LIMIT');
  expect(result.stdout).toMatch(/^begun/);
});
