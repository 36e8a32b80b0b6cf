import { type ChildProcess, spawn } from 'node:child_process';
import process from 'node:process';
import { windowsProgram } from '#shared/shells';

/** Ends a program at once, with all that it has started: a group of its own, save on Windows. */
export function endTree(child: ChildProcess): void {
  const { pid, exitCode } = child;
  if (!pid) return;
  const endAlone = () => void child.kill('SIGKILL');
  if (process.platform !== 'win32') {
    try {
      process.kill(-pid, 'SIGKILL');
    } catch {
      endAlone();
    }
    return;
  }
  // The number of one that has ended may belong to another program.
  if (exitCode !== null) return;
  const killer = spawn(
    windowsProgram('taskkill.exe', process.env),
    ['/pid', String(pid), '/t', '/f'],
    { stdio: 'ignore', windowsHide: true },
  );
  // Some computers do not let it run.
  killer.on('error', endAlone).on('exit', endAlone);
}
