import { readdirSync, readFileSync } from 'node:fs';
import process from 'node:process';

/** Children of this process by the name of their program, the newest last. */
function childrenNamed(name: string): number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => {
      if (!pid) return false;
      try {
        const [, parent] =
          /^PPid:\s(\d+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? [];
        const isOurs = Number(parent) === process.pid;
        return isOurs && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`${name}.mjs`);
      } catch {
        return false;
      }
    })
    .sort((a, b) => a - b);
}

export type BackEnd = 'host-core' | 'agent-sidecar';

function signal(name: BackEnd, kind: NodeJS.Signals): boolean {
  const pid = childrenNamed(name).at(-1);
  return pid !== undefined && process.kill(pid, kind);
}

/** Stops a back end of this process in its tracks, as one that hangs. False when none runs. */
export const freeze = (name: BackEnd): boolean => signal(name, 'SIGSTOP');
export const thaw = (name: BackEnd): boolean => signal(name, 'SIGCONT');
export const kill = (name: BackEnd): boolean => signal(name, 'SIGKILL');
