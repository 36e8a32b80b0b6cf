import { type ChildProcess, spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import { dirname } from 'node:path';
import process from 'node:process';
import type { Readable } from 'node:stream';
import type { UtilityProcess, UtilityProcesses, UtilityProcessOptions } from '#platform';
import { isTooHeavy } from '#shared/values';
import { Emitter } from '../../support/emitter.ts';
import { createMessageWatch } from './message-watch.ts';
import { createUtilityGuard } from './utility-guard.ts';

/** How long a child's last words may take once it ended; what it started may hold its pipes open. */
const LAST_WORDS_MS = 2000;

/** So many characters of output, and then a pause. */
const MAX_OUTPUT = 256 * 1024;
const OUTPUT_REST_MS = 50;

/** The name under which the runtime keeps the channel of a child. */
const CHANNEL = 'kChannelHandle';

interface Channel {
  onread(data?: ArrayBuffer): void;
  readStart(): void;
  readStop(): void;
}

/** Where the runtime tells how much it has read just now, and from where on that lies in its memory. */
const { streamBaseState, kReadBytesOrError, kArrayBufferOffset } = (
  process as unknown as {
    binding(name: 'stream_wrap'): {
      streamBaseState: Int32Array;
      kReadBytesOrError: number;
      kArrayBufferOffset: number;
    };
  }
).binding('stream_wrap');

/** Reading what one child sends may keep this process busy for so long, and a third of the time. */
const BUSY_MS = 100;

/**
 * Tells of a child that writes to its channel by itself, as hostile code can. The runtime has no limits
 * of its own.
 */
function watchChannel(child: ChildProcess, onMisuse: (reason: string) => void): void {
  const members = child as unknown as Record<symbol, Channel>;
  const name = Object.getOwnPropertySymbols(child).find((own) => own.description === CHANNEL);
  const channel = name && members[name];
  if (!channel) {
    onMisuse('its messages can not be weighed');
    return;
  }
  const { onread: read } = channel;
  const watch = createMessageWatch();
  let isTrusted = true;
  let busy = 0;
  let restsSince = performance.now();

  function refuse(reason: string): void {
    isTrusted = false;
    onMisuse(reason);
  }
  channel.onread = (data) => {
    // Its end is heard in any case.
    if (data && !isTrusted) return;
    const from = performance.now();
    try {
      if (data) {
        const size = streamBaseState[kReadBytesOrError];
        watch(new Uint8Array(data, streamBaseState[kArrayBufferOffset], size));
      }
      read.call(channel, data);
    } catch (error) {
      return refuse((error as Error).message);
    }
    busy = Math.max(0, busy - (from - restsSince) / 2);
    restsSince = performance.now();
    busy += restsSince - from;
    if (busy < BUSY_MS) return;
    channel.readStop();
    setTimeout(() => child.connected && channel.readStart(), busy * 2);
  };
  // Messages of the runtime to itself, about handles, which nobody here hands over.
  child.removeAllListeners('internalMessage');
  child.on('internalMessage', () => refuse('it sends messages that are not its own'));
}

/** Reads what a child says, no faster than anybody could want to keep it. */
function hear(output: Readable | null, heard: Emitter<string>): void {
  let size = 0;
  output?.setEncoding('utf8').on('data', (text: string) => {
    size += text.length;
    heard.emit(text);
    if (size < MAX_OUTPUT) return;
    size = 0;
    output.pause();
    setTimeout(() => output.resume(), OUTPUT_REST_MS);
  });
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
  #misuse: string | undefined;

  readonly onMessage = this.#message.event;
  readonly onStdout = this.#stdout.event;
  readonly onStderr = this.#stderr.event;
  readonly onExit = this.#exit.event;

  constructor(child: ChildProcess) {
    this.#child = child;
    hear(child.stdout, this.#stdout);
    hear(child.stderr, this.#stderr);
    const endFor = (reason: string) => {
      this.#misuse ??= reason;
      this.kill();
    };
    child.on('message', (message) => {
      if (isTooHeavy(message)) endFor('it sends more than it may at once');
      else this.#message.emit(message);
    });
    watchChannel(child, endFor);
    // A message that could not be written any more: the exit tells what happened.
    child.on('error', () => {});
    child.on('exit', (code) => this.#finish(code));
  }

  get misuse(): string | undefined {
    return this.#misuse;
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
