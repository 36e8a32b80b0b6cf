import { type ChildProcess, spawn } from 'node:child_process';
import process from 'node:process';

/** Reads until the pipe from this process closes, which no death of this process can prevent. */
const WATCH = 'read -r _; kill -9 "$1"';

/**
 * Ends a program that does not end by itself when this process is gone, however that came about.
 * Windows ends the programs of a dead process on its own.
 */
export function endWithUs(child: ChildProcess): void {
  if (process.platform === 'win32' || child.pid === undefined) return;
  const watcher = spawn('/bin/sh', ['-c', WATCH, 'sh', String(child.pid)], {
    // A group of its own: a signal that ends this process's group must not end the watcher first.
    detached: true,
    env: {},
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  watcher.on('error', () => {});
  watcher.stdin.on('error', () => {});
  watcher.unref();
  // The number may belong to another program once this one has ended.
  child.once('exit', () => watcher.kill('SIGKILL'));
}
