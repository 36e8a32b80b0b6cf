/*
 * Starts a real parent program that hands a stubborn shell to `endWithUs`, ends the parent, and
 * waits until the shell is gone too. The parent prints the shell's process number, since the shell
 * is no child of the test.
 */
import { once } from 'node:events';
import process from 'node:process';
import { expect, it } from 'vitest';
import { isAlive } from '#test/alive';
import { eventually } from '#test/eventually';
import { createSourceProgram } from '#test/source-program';

it.skipIf(process.platform === 'win32').each(['kill', 'exit'])(
  'ends a program that ignores its end with this one (%s)',
  async (way) => {
    const parent = await createSourceProgram(`
      import { spawn } from 'node:child_process';
      import { endWithUs } from './src/main/core/end-with-us.ts';
      const child = spawn('/bin/sh', ['-c', 'trap "" TERM HUP; while :; do sleep 0.1; done']);
      endWithUs(child);
      console.log(child.pid);
      process.stdin.once('data', () => process.exit());
    `);
    const program = parent.start();
    const [line] = await once(program.stdout as NodeJS.ReadableStream, 'data');
    const pid = Number(String(line));
    expect(isAlive(pid)).toBe(true);
    // SIGKILL lets the parent run no more code, while the written line makes it exit by itself.
    if (way === 'kill') program.kill('SIGKILL');
    else program.stdin?.write('exit');
    await eventually(() => expect(isAlive(pid)).toBe(false));
    await parent.dispose();
  },
);
