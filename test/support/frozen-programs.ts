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

/** Stops a back end of this process in its tracks, as one that hangs. False when none runs. */
export function freeze(name: 'host-core' | 'agent-sidecar'): boolean {
  const pid = childrenNamed(name).at(-1);
  return pid !== undefined && process.kill(pid, 'SIGSTOP');
}
