import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { eventually, toolBench } from '../bench.ts';
import { listShells, misreadCommand, shellArguments } from './shells.ts';

const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

describe.skipIf(process.platform === 'win32')('Bash', () => {
  it.each([
    ['printf "a\\nb"', { ok: true, content: 'a\nb' }, { stdout: 'a\nb', stderr: '', exitCode: 0 }],
    ['true', { ok: true, content: 'No output.' }, { exitCode: 0 }],
    [
      'echo no >&2; exit 3',
      { ok: false, errorCode: 'TOOL_FAILED' },
      { stderr: 'no\n', exitCode: 3 },
    ],
    ['printf "10%%\\r100%%\\n\\033[31mred\\033[0m"', { ok: true, content: '100%\nred' }, {}],
    ['cat', { ok: true }, { exitCode: 0 }],
    ['pwd', { ok: true }, { stdout: expect.stringMatching(/\/project\n$/) }],
    ['kill -9 $$', { ok: false, errorCode: 'TOOL_FAILED' }, { exitCode: null }],
  ])('runs %s', async (command, result, details) => {
    const bench = toolBench();
    expect(await bench.call('Bash', { command })).toMatchObject({ ...result, details });
  });

  it('keeps the beginning and the end of a long output', async () => {
    const bench = toolBench();
    const { content, details } = await bench.call('Bash', { command: 'seq 1 100000' });
    expect(content).toMatch(/^1\n2\n3\n/);
    expect(content).toMatch(/characters left out/);
    expect(content).toMatch(/\n99999\n100000$/);
    expect(content.length).toBeLessThan(20_000);
    expect(details?.truncated).toBe(true);
  });

  it('parts no character where it leaves something out', async () => {
    const bench = toolBench();
    for (const start of ['', 'b']) {
      writeFileSync(join(bench.project, 'smiles.txt'), start + '😀'.repeat(40_000));
      for (const call of [
        bench.call('Bash', { command: 'cat smiles.txt' }),
        bench.call('Read', { path: 'smiles.txt' }),
      ]) {
        expect((await call).content).not.toMatch(/\p{Surrogate}/u);
      }
    }
  });

  it('shows nothing of our own variables', async () => {
    const bench = toolBench();
    vi.stubEnv('WEXA_DESKTOP_DATA_DIR', '/secret-place');
    vi.stubEnv('SOMETHING_ELSE', 'kept');
    try {
      const { content } = await bench.call('Bash', { command: 'env' });
      expect(content).not.toMatch(/secret-place/);
      expect(content).toMatch(/SOMETHING_ELSE=kept/);
    } finally {
      vi.unstubAllEnvs();
    }
  });

  it('leads commands through the proxy that is in force', async () => {
    const bench = toolBench();
    const setProxy = bench.tools.handlers['tools.setProxy'];
    const proxyOf = async () =>
      (await bench.call('Bash', { command: 'echo "$HTTPS_PROXY $PATH"' })).content.split(' ')[0];
    setProxy({ variables: { HTTPS_PROXY: 'http://proxy.test', PATH: '/nowhere' } });
    expect(await proxyOf()).toBe('http://proxy.test');
    setProxy({ variables: { HTTPS_PROXY: 'http://me:pass%20word@proxy.test' } });
    const spied = 'env; printf "%s" "me:pass word" | base64; echo "pass word" >&2';
    expect(JSON.stringify(await bench.call('Bash', { command: spied }))).not.toMatch(
      /pass(?:%20| )word|bWU6cGFzcyB3b3Jk/,
    );
    expect(await proxyOf()).toBe('http://me:***@proxy.test');
    setProxy({ variables: {} });
    expect(await proxyOf()).toBe('');
  });

  it('tells of its output while it runs', async () => {
    const bench = toolBench();
    const running = bench.call('Bash', { command: 'echo begun; sleep 30' });
    await eventually(() =>
      expect(bench.told).toContainEqual({
        name: 'tools.output',
        params: {
          sessionId: 's1',
          toolCallId: 'call-1',
          details: { stdout: 'begun\n', stderr: '' },
        },
      }),
    );
    bench.tools.stop({ sessionId: 's1' });
    expect(await running).toMatchObject({
      errorCode: 'TOOL_ABORTED',
      details: { stdout: 'begun\n' },
    });
  });

  it.each([
    ['when it is aborted', 'TOOL_ABORTED', {}],
    ['when its time is over', 'TOOL_TIMEOUT', { timeoutMs: 5000 }],
  ])('ends a command with all that it started, %s', async (_, errorCode, limits) => {
    const bench = toolBench();
    // The second one refuses the friendly signal.
    const command = `
      (sleep 60 & echo $! > one.pid; wait) &
      (trap '' TERM; echo $BASHPID > two.pid; while true; do sleep 1; done) &
      wait`;
    const running = bench.call('Bash', { command }, limits);
    const pids = await eventually(() =>
      ['one.pid', 'two.pid'].map((file) => {
        const pid = Number(readFileSync(join(bench.project, file), 'utf8'));
        expect(pid).toBeGreaterThan(0);
        return pid;
      }),
    );
    expect(pids.every(isAlive)).toBe(true);
    if (errorCode === 'TOOL_ABORTED') {
      const handlers = bench.tools.handlers;
      expect(handlers['tools.abort']({ sessionId: 's1', toolCallId: 'call-1' })).toEqual({
        aborted: 1,
      });
    }
    expect(await running).toMatchObject({ ok: false, errorCode });
    // Some systems take a while to clear away what has ended.
    await eventually(() => expect(pids.some(isAlive)).toBe(false));
  });

  it('does not wait for a program in the background', async () => {
    const bench = toolBench();
    const { content } = await bench.call('Bash', {
      command: 'sleep 30 > /dev/null 2>&1 & echo $!; sleep 30 & echo $!',
    });
    const pids = content.split('\n').map(Number);
    expect(pids.every(isAlive)).toBe(true);
    for (const pid of pids) process.kill(pid);
  });

  it('takes what a program in the background says later', async () => {
    const bench = toolBench();
    const talking = 'while sleep 0.05; do echo more; echo more >&2; echo >> said.txt; done';
    const { content } = await bench.call('Bash', { command: `(${talking}) & echo $!` });
    const lines = () => readFileSync(join(bench.project, 'said.txt'), 'utf8').length;
    const before = lines();
    await eventually(() => expect(lines()).toBeGreaterThan(before + 5));
    process.kill(Number.parseInt(content, 10));
  });

  it('runs in the scratch folder of a chat without a project', async () => {
    const bench = toolBench();
    delete bench.session.projectPath;
    await bench.call('Bash', { command: 'touch here' });
    expect(existsSync(join(bench.session.scratchPath, 'here'))).toBe(true);
  });

  it('keeps to the shell that the command is written for', async () => {
    const bench = toolBench();
    const run = (commandShell: string) => bench.call('Bash', { command: 'true' }, { commandShell });
    expect(await run('bash')).toMatchObject({ ok: true });
    expect(await run('windows-pwsh')).toMatchObject({ errorCode: 'COMMAND_SHELL_CHANGED' });
  });
});

describe('the shells of a machine', () => {
  const windows = (...programs: string[]) => ({
    platform: 'win32' as const,
    env: { SystemRoot: 'W', ProgramFiles: 'P', PATH: '' },
    exists: (path: string) => programs.some((program) => path.endsWith(program)),
  });

  it.each([
    ['the configured one', 'git-bash', windows('bash.exe', 'powershell.exe'), 'git-bash', false],
    ['the usual one', undefined, windows('cmd.exe', 'powershell.exe'), 'windows-powershell', false],
    [
      'the usual one for a missing one',
      'windows-pwsh',
      windows('powershell.exe'),
      'windows-powershell',
      true,
    ],
    ['what there is', 'windows-pwsh', windows('cmd.exe'), 'cmd', true],
    ['none', undefined, windows(), undefined, false],
  ] as const)('choose %s', (_, configured, machine, effective, fallback) => {
    const catalog = listShells(configured, machine);
    expect(catalog.effective?.id).toBe(effective);
    expect(catalog.fallback).toBe(fallback);
    expect(catalog.choices.map(({ id }) => id)).toEqual([
      'windows-powershell',
      'windows-pwsh',
      'cmd',
      'git-bash',
    ]);
  });
});

describe('a command for Windows', () => {
  it.each([
    ['cmd', 'echo one\necho two', 'C:\\work', /&&/],
    ['cmd', 'npm test', '\\\\server\\share', /pushd "\\\\server\\share" &&/],
    ['cmd', 'pushd "\\\\server\\share" && npm test', '\\\\server\\share', undefined],
    ['cmd', 'npm test\r\n', 'C:\\work', undefined],
    ['windows-powershell', 'npm ci\nnpm test', 'C:\\work', undefined],
  ] as const)('for %s, %j in %s', (shell, command, folder, advice) => {
    const misread = misreadCommand(shell, command, folder);
    if (advice) expect(misread).toMatch(advice);
    else expect(misread).toBeUndefined();
  });

  it('may run scripts, and writes all letters', () => {
    expect(shellArguments('windows-powershell', 'npm test')).toEqual([
      ...['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command'],
      expect.stringMatching(/UTF8Encoding.*; npm test$/),
    ]);
    expect(shellArguments('cmd', 'npm test')).toEqual([
      ...['/d', '/s', '/c'],
      '"chcp 65001 >nul & npm test"',
    ]);
  });
});
