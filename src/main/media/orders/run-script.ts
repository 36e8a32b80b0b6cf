import { type ChildProcess, spawn } from 'node:child_process';
import process from 'node:process';
import { endTree } from '#main/core';
import type { Network } from '#main/network';
import { CodedError } from '#shared/errors';
import { TESSARY_BASE_URL } from '#shared/models';
import { cutText } from '#shared/values';

/** An interpreter, and what it is told before all else. */
export type Launcher = readonly [command: string, ...args: string[]];

const LAUNCHERS: readonly Launcher[] =
  process.platform === 'win32'
    ? [['py', '-3'], ['python'], ['python3']]
    : [['python3'], ['python']];

/** Flags that keep the user's own modules out of the interpreter, and its caches off the disk. */
const FLAGS = ['-B', '-s', '-E'];
const IS_NEW_ENOUGH = 'import sys; sys.exit(0 if sys.version_info >= (3,9) else 1)';
const PROBE_MS = 5000;
/** The script's time to bring its receipts up to date once it was told to end. */
const GRACE_MS = 1500;
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
const MAX_COMPLAINT_LENGTH = 16_384;
/** The script's time limit for one answer, or for a film, in seconds. */
const PATIENCE = '600';

const INHERITED =
  /^(?:PATH|SYSTEMROOT|WINDIR|COMSPEC|PATHEXT|HOME|USERPROFILE|APPDATA|LOCALAPPDATA|TEMP|TMP|TMPDIR|LANG|LC_ALL|SSL_CERT_FILE|SSL_CERT_DIR)$/i;

/** Enough to run and to reach the service. */
function platformMediaEnvironment(apiKey: string, proxy?: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => INHERITED.test(name));
  return {
    ...Object.fromEntries(inherited),
    ...(apiKey && {
      ...proxy,
      TESSARY_API_KEY: apiKey,
      TESSARY_BASE_URL,
      TESSARY_TIMEOUT: PATIENCE,
      TESSARY_DESKTOP: '1',
    }),
  };
}

export interface ScriptResult {
  exitCode: number | null;
  stdout: string;
  /** The end of it, where it is long. */
  stderr: string;
  /** Why it was ended. */
  interrupted?: 'CANCELLED' | 'TIMEOUT' | 'OUTPUT_LIMIT' | 'INPUT_FAILED';
}

interface RunOptions {
  args: readonly string[];
  cwd: string;
  apiKey?: string;
  /** The variables that name it. */
  proxy?: NodeJS.ProcessEnv;
  signal: AbortSignal;
  input?: string;
  timeoutMs: number;
}

/** Tells the script and all that it has started to end. Windows knows no such word, and ends them. */
function endSoon(child: ChildProcess): void {
  try {
    if (process.platform === 'win32') endTree(child);
    else if (child.pid) process.kill(-child.pid, 'SIGTERM');
  } catch {
    // They have ended by themselves.
  }
}

/**
 * In a group of its own, it outlives this application: what it has ordered is paid for. Windows ends it
 * with us; then the receipt tells what there is to fetch.
 */
function execute([command, ...leading]: Launcher, options: RunOptions): Promise<ScriptResult> {
  const { args, cwd, apiKey = '', proxy, signal, input = '', timeoutMs } = options;
  return new Promise((resolve, reject) => {
    const result: ScriptResult = { exitCode: null, stdout: '', stderr: '' };
    if (signal.aborted) return resolve({ ...result, interrupted: 'CANCELLED' });
    const child = spawn(command, [...leading, ...args], {
      cwd,
      env: platformMediaEnvironment(apiKey, proxy),
      detached: process.platform !== 'win32',
      windowsHide: true,
      stdio: 'pipe',
    });
    let force: NodeJS.Timeout | undefined;
    const end = (reason: ScriptResult['interrupted']) => {
      if (result.interrupted) return;
      result.interrupted = reason;
      endSoon(child);
      force = setTimeout(endTree, GRACE_MS, child);
    };
    const cancel = () => end('CANCELLED');
    signal.addEventListener('abort', cancel);
    const limit = setTimeout(end, timeoutMs, 'TIMEOUT');
    const settle = () => {
      clearTimeout(limit);
      clearTimeout(force);
      signal.removeEventListener('abort', cancel);
    };

    let size = 0;
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      size += Buffer.byteLength(text);
      if (size > MAX_OUTPUT_BYTES) end('OUTPUT_LIMIT');
      else result.stdout += text;
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      result.stderr = cutText(result.stderr + text, MAX_COMPLAINT_LENGTH, 'end');
    });
    child.stdin.on('error', (error: NodeJS.ErrnoException) => {
      // The script may end without reading all of its input.
      if (error.code === 'EPIPE' || error.code === 'ERR_STREAM_DESTROYED') return;
      result.stderr = `Media subprocess input failed (${error.code ?? 'unknown'}).`;
      end('INPUT_FAILED');
    });
    child.stdin.end(input);
    child.on('error', (error) => {
      settle();
      reject(error);
    });
    child.on('close', (code) => {
      settle();
      resolve({ ...result, exitCode: code });
    });
  });
}

const NO_PYTHON =
  'Python 3.9 or newer is required. Install Python 3 from https://www.python.org/downloads/ ' +
  '(on Windows enable Add Python to PATH), then restart Wexa-Desktop. No pip packages are needed.';

/** What the script reads from its input. */
export interface MediaCliRequest {
  /** The part of the script that does it. */
  script: 'image' | 'video';
  args: string[];
  prompt?: string | undefined;
}

interface ScriptOptions extends Pick<RunOptions, 'cwd' | 'signal' | 'timeoutMs'> {
  script: string;
  apiKey: string;
  request: MediaCliRequest;
  network: Pick<Network, 'withHttpProxy'>;
  /** In place of the interpreters that are tried one after another. */
  python?: Launcher | undefined;
}

/** Runs the media script with the first interpreter that is new enough. */
export async function runPlatformMediaCli(options: ScriptOptions): Promise<ScriptResult> {
  const { script, request, python, apiKey, network, ...rest } = options;
  for (const launcher of python ? [python] : LAUNCHERS) {
    const probe = { ...rest, args: [...FLAGS, '-c', IS_NEW_ENOUGH], timeoutMs: PROBE_MS };
    const probed = await execute(launcher, probe).catch((error) => {
      if (['ENOENT', 'EACCES'].includes(error.code)) return undefined;
      throw error;
    });
    if (probed?.interrupted === 'CANCELLED') return probed;
    if (probed?.exitCode !== 0) continue;
    const args = [...FLAGS, script];
    const input = JSON.stringify(request);
    return network.withHttpProxy((proxy) =>
      execute(launcher, { ...rest, apiKey, proxy, args, input }),
    );
  }
  throw new CodedError('PYTHON_REQUIRED', NO_PYTHON);
}
