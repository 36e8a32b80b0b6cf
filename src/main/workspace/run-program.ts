import { spawn } from 'node:child_process';

export interface ProgramResult {
  /** 1 also when the program could not start, or was ended. */
  code: number;
  stdout: string;
  stderr: string;
  /** It had more to say than was asked for, or took too long: the output stops somewhere. */
  isCut: boolean;
  /** Why it could not start, such as "ENOENT". */
  failure?: string | undefined;
}

export interface ProgramOptions {
  args: readonly string[];
  cwd?: string;
  env: NodeJS.ProcessEnv;
  maxBytes: number;
  timeoutMs: number;
}

const MAX_COMPLAINT = 8000;

/** Runs a program that has nothing to ask, and hears it out within limits. Never fails. */
export function runProgram(program: string, options: ProgramOptions): Promise<ProgramResult> {
  const { args, cwd, env, maxBytes, timeoutMs } = options;
  return new Promise((resolve) => {
    const stdio = ['ignore', 'pipe', 'pipe'] as ['ignore', 'pipe', 'pipe'];
    const child = spawn(program, args, { cwd, env, stdio, windowsHide: true });
    const pieces: Buffer[] = [];
    let size = 0;
    let stderr = '';
    let isCut = false;
    const cut = () => {
      isCut = true;
      child.kill('SIGKILL');
      // Whatever it has started may keep them open.
      child.stdout.destroy();
      child.stderr.destroy();
    };
    const limit = setTimeout(cut, timeoutMs);
    child.stdout.on('data', (piece: Buffer) => {
      pieces.push(piece.subarray(0, maxBytes - size));
      size += piece.length;
      if (size > maxBytes) cut();
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderr = (stderr + text).slice(0, MAX_COMPLAINT);
    });
    const end = (code: number | null, failure?: string) => {
      clearTimeout(limit);
      const stdout = Buffer.concat(pieces).toString('utf8');
      resolve({ code: code ?? 1, stdout, stderr, isCut, failure });
    };
    child.on('error', (error: NodeJS.ErrnoException) => end(1, error.code ?? error.message));
    child.on('close', (code) => end(code));
  });
}
