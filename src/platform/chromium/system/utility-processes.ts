import { type ChildProcess, spawn } from 'node:child_process';
import type { UtilityProcess, UtilityProcesses } from '#platform';
import { Emitter } from '../../support/emitter.ts';

/** How long a child's last words may take once it ended; what it started may hold its pipes open. */
const LAST_WORDS_MS = 2000;

class ChildScript implements UtilityProcess {
  readonly #child: ChildProcess;
  readonly #message = new Emitter<unknown>();
  readonly #stdout = new Emitter<string>();
  readonly #stderr = new Emitter<string>();
  readonly #exit = new Emitter<number | null>();

  readonly onMessage = this.#message.event;
  readonly onStdout = this.#stdout.event;
  readonly onStderr = this.#stderr.event;
  readonly onExit = this.#exit.event;

  constructor(child: ChildProcess) {
    this.#child = child;
    child.stdout?.setEncoding('utf8').on('data', (text: string) => this.#stdout.emit(text));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => this.#stderr.emit(text));
    child.on('message', (message) => this.#message.emit(message));
    // A message that could not be written any more: the exit tells what happened.
    child.on('error', () => {});
    child.on('exit', (code) => this.#finish(code));
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  postMessage(message: unknown): void {
    if (!this.#child.connected) throw new Error('the process is gone');
    this.#child.send(message as object);
  }

  kill(): void {
    this.#child.kill();
  }

  /** Announces the end after everything that the process still said. */
  #finish(code: number | null): void {
    const announce = () => {
      clearTimeout(timer);
      this.#child.off('close', announce);
      this.#exit.emit(code);
    };
    const timer = setTimeout(announce, LAST_WORDS_MS);
    this.#child.on('close', announce);
  }
}

export function createUtilityProcesses(): UtilityProcesses & { dispose(): void } {
  const running = new Set<UtilityProcess>();
  return {
    spawn(entryFile, { serviceName, args = [], env }) {
      const child = spawn(process.execPath, [`--title=${serviceName}`, entryFile, ...args], {
        env,
        stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
        serialization: 'advanced',
        windowsHide: true,
      });
      const script = new ChildScript(child);
      if (child.pid === undefined) throw new Error(`${serviceName} could not be started`);
      running.add(script);
      script.onExit(() => running.delete(script));
      return script;
    },
    dispose() {
      for (const script of running) script.kill();
    },
  };
}
