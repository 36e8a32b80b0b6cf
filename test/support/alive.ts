import { readFileSync } from 'node:fs';
import process from 'node:process';

/** Whether a process runs. In a container, one that has ended may stay in the list for ever. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    if (process.platform !== 'linux') return true;
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return false;
  }
}
