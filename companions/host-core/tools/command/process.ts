import { type ChildProcess, spawn } from 'node:child_process';
import { Socket } from 'node:net';
import process from 'node:process';
import { windowsProgram } from '#shared/shells';

/** Between the friendly signal and the one that no program can refuse. */
const GRACE_MS = 1000;
const LOOK_MS = 20;

/** Output may still come for so long after the end, from programs left in the background. */
const LATE_OUTPUT_MS = 250;

export interface CommandRun {
  program: string;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  onOutput(stream: 'stdout' | 'stderr', chunk: Buffer): void;
}

export interface CommandEnd {
  /** Nothing when a signal ended it. */
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

/** Signals a command with everything that it started; false when nothing of it is left. */
function signalGroup({ pid }: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  if (pid === undefined) return false;
  try {
    return process.kill(process.platform === 'win32' ? pid : -pid, signal);
  } catch {
    return false;
  }
}

/** Ends the whole group, and answers when it is gone. */
async function endGroup(child: ChildProcess): Promise<void> {
  if (process.platform === 'win32') {
    const killer = spawn(
      windowsProgram('taskkill.exe', process.env),
      ['/pid', String(child.pid), '/t', '/f'],
      { stdio: 'ignore', windowsHide: true },
    );
    await new Promise((resolve) => killer.once('error', resolve).once('exit', resolve));
    // Some computers do not let it run.
    child.kill('SIGKILL');
    return;
  }
  signalGroup(child, 'SIGTERM');
  for (let waited = 0; waited < GRACE_MS && signalGroup(child, 0); waited += LOOK_MS) {
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
  }
  signalGroup(child, 'SIGKILL');
}

/**
 * Runs a command in a process group of its own, without input. When `stop` is aborted the whole
 * group is ended first. Programs that the command itself left in the background live on, and their
 * later output is dropped.
 */
export function runCommand(run: CommandRun, stop: AbortSignal): Promise<CommandEnd> {
  return new Promise((resolve, reject) => {
    const child = spawn(run.program, run.args, {
      cwd: run.cwd,
      env: run.env,
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
      windowsVerbatimArguments: /cmd\.exe$/i.test(run.program),
    });
    let ending: Promise<void> | undefined;
    let late: NodeJS.Timeout | undefined;

    const end = () => {
      ending = endGroup(child);
    };
    const settle = () => {
      clearTimeout(late);
      stop.removeEventListener('abort', end);
      // A program in the background would end at its next line if nobody took it.
      for (const stream of [child.stdout, child.stderr]) {
        stream.removeAllListeners('data').resume();
        if (stream instanceof Socket) stream.unref();
      }
    };

    child.stdout.on('data', (chunk: Buffer) => run.onOutput('stdout', chunk));
    child.stderr.on('data', (chunk: Buffer) => run.onOutput('stderr', chunk));
    child.once('error', (error) => {
      settle();
      reject(error);
    });
    child.once('exit', (exitCode, signal) => {
      const finish = async () => {
        await ending;
        settle();
        resolve({ exitCode, signal });
      };
      child.once('close', finish);
      late = setTimeout(finish, LATE_OUTPUT_MS);
    });
    stop.addEventListener('abort', end, { once: true });
    if (stop.aborted) end();
  });
}
