import { type ChildProcess, spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import process from 'node:process';
import { CodedError } from '#shared/errors';
import { parseCloneUrl } from '#shared/projects';
import { isFolder } from './managed-project.ts';

const TIME_LIMIT_MS = 10 * 60 * 1000;
/** How long git gets to take away what it has begun. */
const GRACE_MS = 5000;
const KEPT_OUTPUT = 8000;
const LONGEST_MESSAGE = 280;

export interface CloneOptions {
  network: {
    allowInsecureUserEndpointsEnabled(): boolean;
    noteInsecureUserEndpoint(host: string): void;
  };
}

export interface CloneRequest {
  url: string;
  parentPath: string;
  signal?: AbortSignal;
  /** Hears how much is done, from 0 to 1. */
  onProgress?(share: number): void;
}

/** How much of a clone is done when one of its steps begins, as git names them. */
const STEPS: [name: RegExp, from: number, to: number][] = [
  [/Receiving objects: +(\d+)%/g, 0, 0.8],
  [/Resolving deltas: +(\d+)%/g, 0.8, 0.95],
  [/Updating files: +(\d+)%/g, 0.95, 1],
];

export function cloneProgress(output: string): number | undefined {
  for (const [name, from, to] of STEPS.toReversed()) {
    const percent = [...output.matchAll(name)].at(-1)?.[1];
    if (percent) return from + (to - from) * (Number(percent) / 100);
  }
  return undefined;
}

/** Ends git and what it has started, which is a group of its own save on Windows. */
function endGroup({ pid }: ChildProcess, signal: NodeJS.Signals): void {
  if (!pid) return;
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, signal);
  } catch {
    // It has ended meanwhile.
  }
}

interface GitRun {
  code: number;
  output: string;
  /** Why it could not run to its own end. */
  failure?: 'TIMEOUT' | 'NOT_FOUND' | 'TOOL_ABORTED' | 'INTERNAL';
}

function runGit(
  cwd: string,
  args: string[],
  { signal, onProgress }: Pick<CloneRequest, 'signal' | 'onProgress'>,
): Promise<GitRun> {
  return new Promise((done) => {
    let output = '';
    let failure: GitRun['failure'];
    const child = spawn('git', args, {
      cwd,
      // Nobody is there to answer: without a terminal, neither git nor ssh waits for a password.
      detached: process.platform !== 'win32',
      env: { ...process.env, GIT_TERMINAL_PROMPT: '0', LANGUAGE: 'en' },
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    });
    let killing: NodeJS.Timeout | undefined;
    const stop = (reason: GitRun['failure']) => {
      failure ??= reason;
      endGroup(child, 'SIGTERM');
      killing ??= setTimeout(() => endGroup(child, 'SIGKILL'), GRACE_MS);
    };
    const cancel = () => stop('TOOL_ABORTED');
    const limit = setTimeout(() => stop('TIMEOUT'), TIME_LIMIT_MS);
    signal?.addEventListener('abort', cancel);
    if (signal?.aborted) cancel();

    const end = (result: GitRun) => {
      clearTimeout(limit);
      clearTimeout(killing);
      signal?.removeEventListener('abort', cancel);
      done(result);
    };
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      output = (output + text).slice(-KEPT_OUTPUT);
      const share = cloneProgress(text);
      if (share !== undefined) onProgress?.(share);
    });
    child.on('error', (error: NodeJS.ErrnoException) => {
      const isMissing = error.code === 'ENOENT';
      end({ code: 1, output: error.message, failure: isMissing ? 'NOT_FOUND' : 'INTERNAL' });
    });
    child.on('close', (code) => end({ code: code ?? 1, output, ...(failure && { failure }) }));
  });
}

const invalidUrl = () => new CodedError('INVALID_ARGUMENT', 'Enter a git repository URL');

function failureOf({ failure, output }: GitRun): CodedError {
  if (failure === 'NOT_FOUND') return new CodedError(failure, 'Git is not installed');
  if (failure === 'TIMEOUT') return new CodedError(failure, 'git clone timed out');
  if (failure === 'TOOL_ABORTED') return new CodedError(failure, 'git clone was cancelled');
  const said = output
    .trim()
    .split(/[\r\n]+/)
    .at(-1);
  return new CodedError('TOOL_FAILED', (said || 'git clone failed').slice(0, LONGEST_MESSAGE));
}

/** Clones repositories that the user names. Answers the new folder. */
export function createClone({ network }: CloneOptions) {
  return async ({ url: typed, parentPath, ...run }: CloneRequest): Promise<string> => {
    const allowInsecureHttp = network.allowInsecureUserEndpointsEnabled();
    const target = parseCloneUrl(typed, { allowInsecureHttp });
    if (!target) throw invalidUrl();
    const { url, name } = target;
    const parsed = URL.canParse(url) ? new URL(url) : undefined;
    if (parsed && ['http:', 'git:'].includes(parsed.protocol)) {
      network.noteInsecureUserEndpoint(parsed.hostname.toLowerCase().replace(/\.+$/, ''));
    }
    const parent = resolve(parentPath);
    if (!(await isFolder(parent))) {
      throw new CodedError('NOT_FOUND', 'Choose a folder to clone into');
    }
    const destination = join(parent, name);
    const isTaken = await stat(destination).then(
      () => true,
      () => false,
    );
    if (isTaken) throw new CodedError('CONFLICT', `"${name}" already exists in that folder`);

    // Hooks would come from the user's templates, for repositories of their own.
    const quiet = ['--no-pager', '-c', 'core.hooksPath=/dev/null', '-c', 'core.fsmonitor=false'];
    const args = [...quiet, 'clone', '--progress', '--', url, destination];
    const result = await runGit(parent, args, run);
    if (result.failure || result.code !== 0) throw failureOf(result);
    return destination;
  };
}
