import { type ChildProcess, spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import { dirname } from 'node:path';
import process from 'node:process';
import type { UtilityProcess, UtilityProcesses, UtilityProcessOptions } from '#platform';
import { Emitter } from '../../support/emitter.ts';
import { createUtilityGuard } from './utility-guard.ts';

/** How long a child's last words may take once it ended; what it started may hold its pipes open. */
const LAST_WORDS_MS = 2000;

/** The name under which the runtime keeps the channel of a child. */
const CHANNEL = 'kChannelHandle';

/** More than any message that a script of ours sends. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;

/**
 * Tells of a child that writes to its channel by itself, as hostile code can: something unreadable,
 * or a message that never ends, which would be kept in memory. The runtime has no limit of its own.
 */
function watchChannel(child: ChildProcess, onMisuse: () => void): void {
  const members = child as unknown as Record<symbol, { onread(data?: ArrayBuffer): void }>;
  const name = Object.getOwnPropertySymbols(child).find((own) => own.description === CHANNEL);
  const channel = name && members[name];
  if (!channel) return;
  const { onread: read } = channel;
  let unfinished = 0;
  child.on('message', () => {
    unfinished = 0;
  });
  channel.onread = (data) => {
    unfinished += data?.byteLength ?? 0;
    try {
      if (unfinished <= MAX_MESSAGE_BYTES) return read.call(channel, data);
    } catch {
      // Ended below, like one that writes too much.
    }
    onMisuse();
  };
}

/** A script that loops hears no other signal. */
function endGroup(pid: number): void {
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL');
  } catch {
    // The process has ended by itself.
  }
}

class ChildScript implements UtilityProcess {
  readonly #child: ChildProcess;
  readonly #message = new Emitter<unknown>();
  readonly #stdout = new Emitter<string>();
  readonly #stderr = new Emitter<string>();
  readonly #exit = new Emitter<number | null>();

  /** Messages that still wait for the process to read earlier ones. */
  #unsent = 0;
  #isBehind = false;

  readonly onMessage = this.#message.event;
  readonly onStdout = this.#stdout.event;
  readonly onStderr = this.#stderr.event;
  readonly onExit = this.#exit.event;

  constructor(child: ChildProcess) {
    this.#child = child;
    child.stdout?.setEncoding('utf8').on('data', (text: string) => this.#stdout.emit(text));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => this.#stderr.emit(text));
    child.on('message', (message) => this.#message.emit(message));
    watchChannel(child, () => this.kill());
    // A message that could not be written any more: the exit tells what happened.
    child.on('error', () => {});
    child.on('exit', (code) => this.#finish(code));
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  postMessage(message: unknown): void {
    if (!this.#child.connected) throw new Error('the process is gone');
    const hasRoom = this.#child.send(message as object, this.#noteSent);
    this.#unsent += 1;
    if (!hasRoom) this.#isBehind = true;
  }

  get isBehind(): boolean {
    return this.#isBehind;
  }

  #noteSent = () => {
    this.#unsent -= 1;
    if (this.#unsent === 0) this.#isBehind = false;
  };

  kill(): void {
    const { pid, exitCode, signalCode } = this.#child;
    if (pid === undefined || exitCode !== null || signalCode !== null) return;
    endGroup(pid);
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

function runtimeOptions(
  entryFile: string,
  { serviceName, confinedTo, heapLimit }: UtilityProcessOptions,
): string[] {
  const read = [dirname(entryFile), ...(confinedTo?.read ?? []), ...(confinedTo?.write ?? [])];
  return [
    `--title=${serviceName}`,
    ...(heapLimit ? [`--max-old-space-size=${heapLimit}`] : []),
    ...(confinedTo
      ? [
          '--permission',
          ...read.map((folder) => `--allow-fs-read=${folder}`),
          ...confinedTo.write.map((folder) => `--allow-fs-write=${folder}`),
        ]
      : []),
  ];
}

export function createUtilityProcesses(): UtilityProcesses & { dispose(): void } {
  const running = new Set<UtilityProcess>();
  const guard = createUtilityGuard();
  return {
    spawn(givenFile, options) {
      const { serviceName, args = [], env } = options;
      // Rights hold for real paths.
      const entryFile = realpathSync(givenFile);
      const flags = runtimeOptions(entryFile, options);
      const child = spawn(process.execPath, [...flags, entryFile, ...args], {
        env,
        stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
        serialization: 'advanced',
        windowsHide: true,
        // In a group of its own, which ends as a whole. On Windows that would open a window.
        detached: process.platform !== 'win32',
      });
      const script = new ChildScript(child);
      const { pid } = child;
      if (pid === undefined) throw new Error(`${serviceName} could not be started`);
      guard.watch(pid);
      try {
        setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
      } catch {
        // The process has ended already, or the system does not allow it.
      }
      running.add(script);
      child.on('exit', () => guard.release(pid));
      script.onExit(() => running.delete(script));
      return script;
    },
    dispose() {
      for (const script of running) script.kill();
      guard.dispose();
    },
  };
}
