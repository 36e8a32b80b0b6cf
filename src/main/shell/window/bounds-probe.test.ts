/*
 * Lets small shell scripts play the outside program and checks which of their answers the probe
 * accepts.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { afterAll, expect, it } from 'vitest';
import { createBoundsProbe } from './bounds-probe.ts';

const folder = mkdtempSync(join(tmpdir(), 'tessary-probe-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

it.skipIf(process.platform === 'win32')('asks an outside program where the window is', () => {
  const program = join(folder, 'probe');
  // Each call makes a new probe, because an old one would repeat its cached answer.
  const prints = (line: string) => {
    writeFileSync(program, `#!/bin/sh\n${line}\n`);
    chmodSync(program, 0o755);
    return createBoundsProbe(program)?.read();
  };
  // The script prints nothing unless its first argument is this process's id.
  expect(prints(`[ "$1" = ${process.pid} ] && echo "1,-2,300,400.5"`)).toEqual({
    x: 1,
    y: -2,
    width: 300,
    height: 400.5,
  });
  expect(prints('echo')).toBeUndefined();
  expect(prints('echo 1,2,3')).toBeUndefined();
  // Good numbers do not count when the program reports failure.
  expect(prints('echo 1,2,3,4; exit 1')).toBeUndefined();
  expect(createBoundsProbe(join(folder, 'missing'))).toBeUndefined();
});
