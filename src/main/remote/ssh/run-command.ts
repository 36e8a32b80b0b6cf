import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { CodedError, messageOf } from '#shared/errors';

export interface SshCommandResult {
  stdout: string;
  stderr: string;
  /** -1 when the program was ended by a signal. */
  code: number;
}

export interface RunOptions {
  /** Goes to standard input. */
  input?: string;
  timeoutMs: number;
  /** The whole environment; our own when absent. */
  env?: NodeJS.ProcessEnv;
  onSpawn?(child: ChildProcessWithoutNullStreams): void;
}

export const failedToStart = (binary: string, error: unknown, code = 'HOST_BOOTSTRAP_FAILED') =>
  new CodedError(code, `${binary} could not be started: ${messageOf(error)}`);

/** All that a stream says, as far as it has come. */
export function collect(stream: NodeJS.ReadableStream): () => string {
  const chunks: Buffer[] = [];
  stream.on('data', (chunk: Buffer) => chunks.push(chunk));
  return () => Buffer.concat(chunks).toString('utf8');
}

/** Runs a program to its end, whatever its exit status. */
export function runCommand(
  binary: string,
  args: readonly string[],
  { input, timeoutMs, env, onSpawn }: RunOptions,
): Promise<SshCommandResult> {
  return new Promise((resolve, reject) => {
    let child: ChildProcessWithoutNullStreams;
    try {
      child = spawn(binary, args, { env, windowsHide: true });
    } catch (error) {
      reject(failedToStart(binary, error));
      return;
    }
    onSpawn?.(child);
    const stdout = collect(child.stdout);
    const stderr = collect(child.stderr);
    const timer = setTimeout(() => {
      child.kill('SIGKILL');
      const message = `${binary} timed out after ${timeoutMs} ms`;
      reject(new CodedError('HOST_BOOTSTRAP_FAILED', message, { stderr: stderr().slice(-2000) }));
    }, timeoutMs);
    child.on('error', (error) => {
      clearTimeout(timer);
      reject(failedToStart(binary, error));
    });
    child.on('close', (code) => {
      clearTimeout(timer);
      resolve({ stdout: stdout(), stderr: stderr(), code: code ?? -1 });
    });
    // How the program has ended tells more than a pipe that it has closed.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
  });
}
