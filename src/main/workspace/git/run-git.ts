import { spawn } from 'node:child_process';
import process from 'node:process';

export interface GitRunResult {
  /** 1 also when git could not start, or was ended. */
  code: number;
  stdout: string;
  /** Git had more to say than was asked for, or took too long: the output stops somewhere. */
  isCut: boolean;
}

export interface GitRunOptions {
  maxBytes?: number;
  timeoutMs?: number;
  /** Settings that hold over those of the repository. */
  config?: readonly (readonly [key: string, value: string])[];
}

const TIMEOUT_MS = 30_000;
const MAX_BYTES = 64 * 1024;

/** What a repository's own settings could have git start, and how names are written. */
const SAFE_CONFIG = [
  ['core.hooksPath', '/dev/null'],
  ['core.fsmonitor', 'false'],
  ['core.quotePath', 'false'],
] as const;

/** As variables, settings can have any name; on the command line, a "=" in one would end it. */
function configVariables(config: GitRunOptions['config'] = []): Record<string, string> {
  const all = [...SAFE_CONFIG, ...config];
  const entries = all.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(all.length), ...Object.fromEntries(entries) };
}

/**
 * Asks git about a folder that anybody may have made. Git changes nothing there, fetches nothing and
 * waits for nobody. Never fails.
 */
export function runGit(
  folder: string,
  args: readonly string[],
  { maxBytes = MAX_BYTES, timeoutMs = TIMEOUT_MS, config }: GitRunOptions = {},
): Promise<GitRunResult> {
  return new Promise((resolve) => {
    // Not started in the folder: Windows would look for git there first.
    const git = spawn('git', ['--no-pager', '-C', folder, ...args], {
      env: {
        ...process.env,
        ...configVariables(config),
        GIT_OPTIONAL_LOCKS: '0',
        GIT_NO_LAZY_FETCH: '1',
        GIT_TERMINAL_PROMPT: '0',
      },
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    });
    const pieces: Buffer[] = [];
    let size = 0;
    let isCut = false;
    const cut = () => {
      isCut = true;
      git.kill('SIGKILL');
      // Whatever git has started may keep the pipe open.
      git.stdout.destroy();
    };
    const limit = setTimeout(cut, timeoutMs);
    git.stdout.on('data', (piece: Buffer) => {
      pieces.push(piece.subarray(0, maxBytes - size));
      size += piece.length;
      if (size > maxBytes) cut();
    });
    const end = (code: number | null) => {
      clearTimeout(limit);
      resolve({ code: code ?? 1, stdout: Buffer.concat(pieces).toString('utf8'), isCut });
    };
    git.on('error', () => end(1));
    git.on('close', end);
  });
}
