import process from 'node:process';
import { type ProgramResult, runProgram } from '../run-program.ts';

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

/** For git, and for programs that ask it: nobody is waited for, and nothing fetched or changed. */
export const gitEnvironment = (config?: GitRunOptions['config']): NodeJS.ProcessEnv => ({
  ...process.env,
  ...configVariables(config),
  GIT_OPTIONAL_LOCKS: '0',
  GIT_NO_LAZY_FETCH: '1',
  GIT_TERMINAL_PROMPT: '0',
});

/** Asks git about a folder that anybody may have made. Never fails. */
export function runGit(
  folder: string,
  args: readonly string[],
  { maxBytes = MAX_BYTES, timeoutMs = TIMEOUT_MS, config }: GitRunOptions = {},
): Promise<ProgramResult> {
  return runProgram('git', {
    // Not started in the folder: Windows would look for git there first.
    args: ['--no-pager', '-C', folder, ...args],
    env: gitEnvironment(config),
    maxBytes,
    timeoutMs,
  });
}
