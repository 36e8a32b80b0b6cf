import process from 'node:process';
import { type ProgramOptions, type ProgramResult, runProgram } from '#main/core';

/** A repository as git has found it. Its own settings can't lead to another one any more. */
export interface Repository {
  /** The folder of its files. */
  top: string;
  /** The folder of git's own files, such as ".git". */
  store: string;
}

export interface GitRunOptions
  extends Partial<Pick<ProgramOptions, 'maxBytes' | 'timeoutMs' | 'onOutput'>> {
  /** Settings that hold over those of the repository. */
  config?: readonly (readonly [key: string, value: string])[];
}

const TIMEOUT_MS = 30_000;
const MAX_BYTES = 64 * 1024;
/** Git reads some files of a repository to their end, which a link to a device does not have. */
const MAX_MEGABYTES = 2048;

/**
 * Overrides of settings by which a repository could have git start programs, and for how names are
 * written.
 */
const SAFE_CONFIG = [
  ['core.hooksPath', '/dev/null'],
  ['core.fsmonitor', 'false'],
  ['core.quotePath', 'false'],
  // A folder that is itself laid out like a repository can come with any clone.
  ['safe.bareRepository', 'explicit'],
] as const;

/** Set where a hook has started this application, and meant for the hook's repository. */
const OF_ANOTHER_REPOSITORY = {
  GIT_DIR: undefined,
  GIT_COMMON_DIR: undefined,
  GIT_WORK_TREE: undefined,
  GIT_INDEX_FILE: undefined,
  GIT_OBJECT_DIRECTORY: undefined,
  GIT_ALTERNATE_OBJECT_DIRECTORIES: undefined,
  GIT_NAMESPACE: undefined,
  GIT_CONFIG_PARAMETERS: undefined,
};

/** As variables, settings can have any name; on the command line, a "=" in one would end it. */
function configVariables(config: GitRunOptions['config'] = []): Record<string, string> {
  const all = [...SAFE_CONFIG, ...config];
  const entries = all.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(all.length), ...Object.fromEntries(entries) };
}

/** Versions that don't hear settings from variables don't know this option either, and refuse. */
const NEEDS_VARIABLES = `--config-env=${SAFE_CONFIG[0][0]}=GIT_CONFIG_VALUE_0`;

const baseEnvironment = (config?: GitRunOptions['config']): NodeJS.ProcessEnv => ({
  ...process.env,
  ...OF_ANOTHER_REPOSITORY,
  ...configVariables(config),
  GIT_TERMINAL_PROMPT: '0',
});

/**
 * For git, and for programs that ask it: nobody is waited for, and nothing fetched or changed. What
 * is missing in a repository is fetched by a command that the repository names.
 */
export const gitEnvironment = (config?: GitRunOptions['config']): NodeJS.ProcessEnv => ({
  ...baseEnvironment(config),
  GIT_OPTIONAL_LOCKS: '0',
  GIT_NO_LAZY_FETCH: '1',
  // Older versions know only this.
  GIT_ALLOW_PROTOCOL: 'none',
});

/** Asks git about a folder that anybody may have made, or about a repository in it. Never fails. */
export function runGit(
  place: string | Repository,
  args: readonly string[],
  { config, ...limits }: GitRunOptions = {},
): Promise<ProgramResult> {
  const repository = typeof place === 'string' ? undefined : place;
  const folder = repository?.top ?? String(place);
  return runProgram('git', {
    args: ['--no-pager', NEEDS_VARIABLES, '-C', folder, ...args],
    env: {
      ...gitEnvironment(config),
      ...(repository && { GIT_DIR: repository.store, GIT_WORK_TREE: repository.top }),
    },
    maxBytes: MAX_BYTES,
    timeoutMs: TIMEOUT_MS,
    maxMegabytes: MAX_MEGABYTES,
    ...limits,
  });
}

/** The repository that a folder belongs to. */
export async function findRepository(folder: string): Promise<Repository | undefined> {
  const { code, stdout } = await runGit(folder, [
    'rev-parse',
    '--show-toplevel',
    '--absolute-git-dir',
  ]);
  const [top, store, ...rest] = stdout.split(/\r?\n/);
  // Only a name with a line break makes more of them: which is which can't be told then.
  return code === 0 && top && store && rest.join('') === '' ? { top, store } : undefined;
}

/** Fetches a repository that the user has named, with the user's own settings and sign-ins. */
export function runGitClone(
  url: string,
  destination: string,
  limits: Pick<ProgramOptions, 'signal' | 'timeoutMs' | 'onComplaint'>,
): Promise<ProgramResult> {
  return runProgram('git', {
    args: ['--no-pager', 'clone', '--progress', '--', url, destination],
    env: { ...baseEnvironment(), LANGUAGE: 'en' },
    maxBytes: MAX_BYTES,
    ...limits,
  });
}
