import { spawn } from 'node:child_process';
import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { delimiter, isAbsolute, join } from 'node:path';
import process from 'node:process';
import { messageOf } from '#shared/errors';
import { endTree } from './end-tree.ts';

export interface ProgramResult {
  /** 1 also when the program could not start, or was ended. */
  code: number;
  stdout: string;
  /** The end of it, where it is long. */
  stderr: string;
  /** True when the output is incomplete: it was too long, took too long, or was cancelled. */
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
  /** Most memory of a program that reads files that anybody may have made. Only on Linux. */
  maxMegabytes?: number | undefined;
  signal?: AbortSignal | undefined;
  /** Gets the output as it comes, in place of the answer. */
  onOutput?: ((piece: Buffer) => void) | undefined;
  /** Hears what the program says beside its output. */
  onComplaint?: ((text: string) => void) | undefined;
}

const MAX_COMPLAINT = 8000;

const isProgram = async (path: string) => {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) return false;
  return access(path, constants.X_OK).then(
    () => true,
    () => false,
  );
};

let hasDeveloperTools = false;

/**
 * Whether a path has only what macOS puts in the place of git: a program that asks the user, each
 * time that it runs, to install the developer tools.
 */
async function isPlaceholder(path: string): Promise<boolean> {
  if (process.platform !== 'darwin' || path !== '/usr/bin/git') return false;
  const limits = { env: process.env, maxBytes: 4096, timeoutMs: 5000 };
  hasDeveloperTools ||=
    (await runToEnd('/usr/bin/xcode-select', { args: ['-p'], ...limits })).code === 0;
  return !hasDeveloperTools;
}

/**
 * The whole path of a program. By its bare name, Windows would rather start one that lies in the
 * working folder, and other systems do so where PATH has a ".": a project could bring it.
 */
async function findOnPath(name: string): Promise<string | undefined> {
  const file = process.platform === 'win32' ? `${name}.exe` : name;
  for (const entry of (process.env.PATH ?? '').split(delimiter)) {
    const folder = entry.replace(/^"(.*)"$/, '$1');
    const path = join(folder, file);
    if (!isAbsolute(folder) || !(await isProgram(path)) || (await isPlaceholder(path))) continue;
    return path;
  }
  return undefined;
}

/** The command that starts a program within its memory. */
function commandOf(path: string, { args, maxMegabytes }: ProgramOptions): [string, string[]] {
  if (!maxMegabytes || process.platform !== 'linux') return [path, [...args]];
  const limited = `ulimit -d ${maxMegabytes * 1024}; exec "$0" "$@"`;
  return ['/bin/sh', ['-c', limited, path, ...args]];
}

function runToEnd(path: string, options: ProgramOptions): Promise<ProgramResult> {
  const { cwd, env, maxBytes, timeoutMs, signal, onOutput, onComplaint } = options;
  return new Promise((resolve) => {
    const child = spawn(...commandOf(path, options), {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      // Without a terminal, nothing that it starts can wait there for a password.
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    const pieces: Buffer[] = [];
    const take = onOutput ?? ((piece: Buffer) => pieces.push(piece));
    let size = 0;
    let stderr = '';
    let isCut = false;
    const cut = () => {
      isCut = true;
      endTree(child);
      // On Windows, what it has started may keep them open.
      child.stdout.destroy();
      child.stderr.destroy();
    };
    const limit = setTimeout(cut, timeoutMs);
    signal?.addEventListener('abort', cut);
    if (signal?.aborted) cut();
    child.stdout.on('data', (piece: Buffer) => {
      take(piece.subarray(0, maxBytes - size));
      size += piece.length;
      if (size > maxBytes) cut();
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderr = (stderr + text).slice(-MAX_COMPLAINT);
      onComplaint?.(text);
    });
    const end = (code: number | null, failure?: string) => {
      clearTimeout(limit);
      signal?.removeEventListener('abort', cut);
      const stdout = Buffer.concat(pieces).toString('utf8');
      resolve({ code: code ?? 1, stdout, stderr, isCut, failure });
    };
    child.on('error', (error: NodeJS.ErrnoException) => end(1, error.code ?? error.message));
    child.on('close', (code) => end(code));
  });
}

/**
 * Runs a program that has nothing to ask, and hears it out within limits. Never fails. One without a
 * whole path is looked for on PATH.
 */
export async function runProgram(name: string, options: ProgramOptions): Promise<ProgramResult> {
  const path = isAbsolute(name) ? name : await findOnPath(name);
  const failed = (failure: string) => ({ code: 1, stdout: '', stderr: '', isCut: false, failure });
  if (!path) return failed('ENOENT');
  // Too many arguments fail at once.
  return runToEnd(path, options).catch((error) => failed(error.code ?? messageOf(error)));
}
