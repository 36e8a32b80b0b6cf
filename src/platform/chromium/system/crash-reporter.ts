import type { CrashReporter } from '#platform';

export interface SystemCrashReporter extends CrashReporter {
  /** How the browser has to be started to leave its dumps in that folder; nothing until `start`. */
  browserOptions(folder: string): { args: string[]; env: NodeJS.ProcessEnv };
}

/**
 * The browser has a reporter that writes a dump for each of its processes that crashes, with the
 * kind of process in it. It sends nothing unless its user agreed to that in a profile of their own,
 * which ours is not.
 */
export function createCrashReporter(): SystemCrashReporter {
  let isStarted = false;
  return {
    start() {
      isStarted = true;
    },
    browserOptions: (folder) => ({
      args: isStarted ? ['--enable-crash-reporter'] : [],
      env: isStarted ? { BREAKPAD_DUMP_LOCATION: folder } : {},
    }),
  };
}
