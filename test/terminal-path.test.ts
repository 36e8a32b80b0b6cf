/*
 * Starts the packaged application with a bare `PATH` and a fake login shell, then runs a program
 * that only the shell's `PATH` reaches.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { startWholeApplication } from '#test/whole-application';

afterAll(() => vi.unstubAllEnvs());

it('finds the programs of the user when it was started from the desktop', async () => {
  vi.stubEnv('PATH', '/usr/bin:/bin');
  vi.stubEnv('TERM', undefined);
  const whole = await startWholeApplication((folder) => {
    const tools = join(folder, 'tools');
    const write = (name: string, script: string) =>
      writeFileSync(join(tools, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    mkdirSync(tools);
    // Slow and chatty: after two seconds it prints a greeting line, then the path, for instance
    // `/t/tools:/usr/bin:/bin`.
    write('shell', `sleep 2; echo Welcome; printf %s "${tools}:$PATH"`);
    write('greet', 'echo Hello');
    vi.stubEnv('SHELL', join(tools, 'shell'));
    return { isPackaged: true };
  });
  try {
    const { children, invokeInternal } = whole.application;
    const { session } = await invokeInternal('sessionCreate', { permissionMode: 'auto' });
    const call = { sessionId: session.id, toolName: 'Bash', args: { command: 'greet' } };
    // Early attempts may fail while the shell still sleeps, so the call is repeated, each time
    // under a fresh id.
    await vi.waitFor(async () => {
      const toolCallId = crypto.randomUUID();
      const answer = await children.host?.call('tools.execute', { ...call, toolCallId });
      expect(answer?.content).toBe('Hello');
    });
  } finally {
    await whole.end();
  }
});
