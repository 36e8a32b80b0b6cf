import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { endWithUs } from '#main/core';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { Log } from '../log.ts';
import { createSharedAskpass } from './askpass.ts';
import { redactBootstrapOutput } from './bootstrap-output.ts';
import { buildForwardScript, type ForwardNews, readForwardNews } from './forward-script.ts';
import { forwardFailed } from './ports.ts';
import { collect, failedToStart, runCommand, type SshCommandResult } from './run-command.ts';
import { type SshTarget, sshCommonArgs } from './target.ts';

/** A port of this machine that leads to one of the other. */
export interface SshForward {
  localPort: number;
  /** Settles once its ssh has ended. */
  close(): Promise<void>;
}

export interface SshForwardRequest {
  localPort: number;
  /** As the other machine sees it. */
  remoteHost: string;
  /** Of the program there. When it listens at another one by now, that is taken. */
  remotePort: number;
  /** Fails unless the user's own program listens there. */
  mustBeOwn?: boolean;
  timeoutMs?: number;
}

/** Commands on one other machine. A run that ends with another status than 0 fails. */
export interface SshTransport {
  exec(command: string, options?: { timeoutMs?: number }): Promise<SshCommandResult>;
  /** Has the shell there read a script; `command` names it in a failure. */
  execWithInput(
    command: string,
    input: string,
    options?: { timeoutMs?: number },
  ): Promise<SshCommandResult>;
  forward(request: SshForwardRequest): Promise<SshForward>;
  /** Ends every ssh at once, forwards included. */
  dispose(): void;
}

export interface SystemSshOptions {
  log?: Log;
  binary?: string;
  extraOptions?: readonly string[];
}

const DEFAULT_EXEC_TIMEOUT_MS = 120_000;
const DEFAULT_FORWARD_TIMEOUT_MS = 30_000;
const CLOSE_GRACE_MS = 5000;

/** The last thing that ssh has said. */
const lastSshDiagnostic = (stderr: string): string =>
  stderr
    .split(/\r?\n/)
    .map((line) => line.trim())
    .findLast((line) => line !== '') ?? '';

function assertSuccess(command: string, { code, ...said }: SshCommandResult): void {
  if (code === 0) return;
  const stderr = redactBootstrapOutput(said.stderr).slice(-2000);
  const stdout = redactBootstrapOutput(said.stdout).slice(-4000);
  const diagnostic = lastSshDiagnostic(stderr);
  const message = `ssh command failed with exit code ${code}${diagnostic && `: ${diagnostic}`}`;
  throw new CodedError('HOST_BOOTSTRAP_FAILED', message, { command, code, stderr, stdout });
}

/** Asks the program to end, and ends it when it does not. */
function endGently(child: ChildProcess): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => {
      child.kill('SIGKILL');
      resolve();
    }, CLOSE_GRACE_MS).unref();
    child.on('close', () => {
      clearTimeout(timer);
      resolve();
    });
    child.kill('SIGTERM');
  });
}

/** Reaches a machine through the system's own ssh, with the user's settings, keys and agent. */
export function createSystemSshTransport(
  target: SshTarget,
  { log, binary = 'ssh', extraOptions = [] }: SystemSshOptions = {},
): SshTransport {
  const askpass = createSharedAskpass(target.password);
  const children = new Set<ChildProcess>();
  const args = [...sshCommonArgs(target), ...extraOptions];

  function track(child: ChildProcess): void {
    children.add(child);
    const forget = () => void children.delete(child);
    child.on('close', forget).on('error', forget);
  }

  async function run(
    command: string,
    ownArgs: readonly string[],
    { input, timeoutMs = DEFAULT_EXEC_TIMEOUT_MS }: { input?: string; timeoutMs?: number },
  ): Promise<SshCommandResult> {
    const { env, release } = await askpass.acquire();
    try {
      const options = { env, input, timeoutMs, onSpawn: track };
      const result = await runCommand(binary, [...args, ...ownArgs], options);
      assertSuccess(command, result);
      return result;
    } finally {
      release();
    }
  }

  /** Answers the port to try instead when the program has moved. */
  async function attempt(
    request: SshForwardRequest,
    remotePort: number,
  ): Promise<SshForward | { movedTo: number }> {
    const { localPort, remoteHost, mustBeOwn = false } = request;
    const { timeoutMs = DEFAULT_FORWARD_TIMEOUT_MS } = request;
    const { env, release } = await askpass.acquire();
    let child: ChildProcessWithoutNullStreams | undefined;
    let hasExited = false;
    let timer: NodeJS.Timeout | undefined;
    let stderr = () => '';
    const diagnostic = () => stderr().trim().slice(-500);
    try {
      const lead = `127.0.0.1:${localPort}:${remoteHost}:${remotePort}`;
      const ssh = spawn(binary, [...args, '-L', lead, 'sh -s'], { env, windowsHide: true });
      child = ssh;
      track(ssh);
      endWithUs(ssh);
      stderr = collect(ssh.stderr);
      const stdout = collect(ssh.stdout);
      const news = await new Promise<ForwardNews>((resolve, reject) => {
        ssh.stdout.on('data', () => {
          const found = readForwardNews(stdout());
          if (found) resolve(found);
        });
        ssh.on('close', (code) => {
          hasExited = true;
          const why = `(code ${code ?? -1}): ${diagnostic() || 'no diagnostic'}`;
          reject(forwardFailed(`ssh exited before the forward was ready ${why}`));
        });
        ssh.on('error', (error) => {
          hasExited = true;
          reject(failedToStart(binary, error, 'REMOTE_FORWARD_FAILED'));
        });
        timer = setTimeout(() => {
          reject(forwardFailed(`the forward was not ready after ${timeoutMs} ms`));
        }, timeoutMs);
        ssh.stdin.on('error', () => {});
        // Stays open: the script ends with it.
        ssh.stdin.write(buildForwardScript({ remotePort, mustBeOwn }));
      });
      if (news === 'absent') {
        throw forwardFailed(`no program of this user listens at port ${remotePort} there`);
      }
      if (news !== 'ready') {
        // The next ssh gets the port that this one leaves.
        if (!hasExited) await endGently(ssh);
        return news;
      }
    } catch (error) {
      child?.kill('SIGKILL');
      if (stableCode(error)) throw error;
      throw forwardFailed(`port forward failed: ${diagnostic() || messageOf(error)}`);
    } finally {
      clearTimeout(timer);
      release();
    }

    const ssh = child;
    let closing: Promise<void> | undefined;
    return {
      localPort,
      close() {
        closing ??= hasExited ? Promise.resolve() : endGently(ssh);
        return closing;
      },
    };
  }

  async function forward(request: SshForwardRequest): Promise<SshForward> {
    const first = await attempt(request, request.remotePort);
    const opened = 'movedTo' in first ? await attempt(request, first.movedTo) : first;
    if ('movedTo' in opened) throw forwardFailed('the program there changes its port all the time');
    return opened;
  }

  return {
    exec: (command, options = {}) => run(command, [command], options),
    execWithInput: (command, input, options = {}) => run(command, ['sh -s'], { ...options, input }),
    forward,
    dispose() {
      for (const child of children) child.kill('SIGKILL');
      children.clear();
      askpass.dispose();
      log?.('info', 'ssh transport disposed', { host: target.host });
    },
  };
}
