import { type ChildProcess, spawn } from 'node:child_process';
import process from 'node:process';
import { fileURLToPath } from 'node:url';

const GUARD_FILE = fileURLToPath(new URL('./utility-guard-process.mjs', import.meta.url));

/** Ends utility processes when the application is killed, and can't do it itself. */
export interface UtilityGuard {
  watch(pid: number): void;
  /** The process has ended; its number may soon be another's. */
  release(pid: number): void;
  dispose(): void;
}

/** One process guards all others. It starts with the first of them. */
export function createUtilityGuard(): UtilityGuard {
  const watched = new Set<number>();
  let guard: ChildProcess | undefined;

  function start(): ChildProcess {
    const child = spawn(process.execPath, ['--max-semi-space-size=1', GUARD_FILE], {
      env: {},
      stdio: ['pipe', 'ignore', 'ignore'],
      windowsHide: true,
      // A group of its own spares the guard when the application's group is killed, as by a closed
      // terminal.
      detached: process.platform !== 'win32',
    });
    const forget = () => {
      if (guard === child) guard = undefined;
    };
    child.on('error', forget).on('exit', forget);
    child.stdin?.on('error', forget);
    child.unref();
    for (const pid of watched) child.stdin?.write(`+${pid}\n`);
    return child;
  }

  return {
    watch(pid) {
      watched.add(pid);
      if (guard) guard.stdin?.write(`+${pid}\n`);
      else guard = start();
    },
    release(pid) {
      watched.delete(pid);
      guard?.stdin?.write(`-${pid}\n`);
    },
    dispose() {
      guard?.stdin?.end();
      guard = undefined;
    },
  };
}
