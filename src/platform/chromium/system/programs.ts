import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { Unavailable } from '#platform';

export interface Outcome {
  /** Null when a signal ended the program, or its time was up. */
  code: number | null;
  stdout: string;
  stderr: string;
}

export interface RunOptions {
  input?: string;
  env?: NodeJS.ProcessEnv;
  timeoutMs?: number;
}

/** Whether PATH has the program. Node.js itself looks in the same places when it starts one. */
export function hasProgram(name: string): boolean {
  return (process.env.PATH ?? '')
    .split(delimiter)
    .filter((folder) => folder !== '')
    .some((folder) => {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return true;
      } catch {
        return false;
      }
    });
}

function startFailure(program: string, error: NodeJS.ErrnoException): Error {
  return error.code === 'ENOENT' ? new Unavailable(program) : error;
}

const running = new Set<ChildProcess>();

/** Ends every program whose answer somebody waits for: a dialog that is still open, say. */
export function endPrograms(): void {
  for (const child of running) child.kill();
}

/**
 * Runs a program of the system to its end. Arguments reach it as they are: no shell reads them.
 * Rejects only when the program could not be started, with `Unavailable` when it is missing.
 */
export function run(
  program: string,
  args: readonly string[],
  { input = '', env, timeoutMs }: RunOptions = {},
): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      env: env ?? process.env,
      windowsHide: true,
      timeout: timeoutMs,
      stdio: ['pipe', 'pipe', 'pipe'],
    });
    running.add(child);
    let stdout = '';
    let stderr = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      stdout += text;
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderr += text;
    });
    // A program may end without reading its input.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
    child.on('error', (error) => {
      running.delete(child);
      reject(startFailure(program, error));
    });
    child.on('close', (code) => {
      running.delete(child);
      resolve({ code, stdout, stderr });
    });
  });
}

/**
 * Starts a program that may stay open for as long as the user likes, and outlives us. Settles when
 * it ended well or was still running after a moment; rejects when it failed at once.
 */
export function launch(program: string, args: readonly string[], waitMs = 3000): Promise<void> {
  return new Promise((resolve, reject) => {
    const options: SpawnOptions = { detached: true, stdio: 'ignore', windowsHide: true };
    const child = spawn(program, args, options);
    const timer = setTimeout(resolve, waitMs);
    timer.unref();
    child.on('error', (error) => {
      clearTimeout(timer);
      reject(startFailure(program, error));
    });
    child.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error(`${program} failed (${code ?? 'stopped'})`));
    });
    child.unref();
  });
}
