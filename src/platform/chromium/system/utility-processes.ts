import { type ChildProcessWithoutNullStreams as Child, spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import { dirname } from 'node:path';
import process from 'node:process';
import type { Readable } from 'node:stream';
import type { UtilityProcess, UtilityProcesses, UtilityProcessOptions } from '#platform';
import { createCopies } from '#shared/copies';
import { MAX_NDJSON_FRAME_BYTES, readNdjsonLines, weightOf } from '#shared/rpc';
import { Emitter } from '../../support/emitter.ts';
import { createUtilityGuard } from './utility-guard.ts';

/** How long a child's last words may take once it ended; what it started may hold its pipes open. */
const LAST_WORDS_MS = 2000;

/** So many characters of output, and then a pause. */
const MAX_OUTPUT = 256 * 1024;
const OUTPUT_REST_MS = 50;

/** Reading what one child sends may keep this process busy for so long, and a third of the time. */
const BUSY_MS = 100;

/** In bytes. A child that leaves more unread does not keep up. */
const MAX_UNREAD = 16 * 1024 * 1024;

const copies = createCopies();

/**
 * Hands over what a child writes to its third descriptor. It may be anything: hostile code gets around
 * the limits in its own process.
 */
function readMessages(
  input: Readable,
  onMessage: (message: unknown, weight: number) => void,
  onMisuse: (reason: string) => void,
): void {
  let from = 0;
  let busy = 0;
  let restsSince = performance.now();

  function refuse(reason: string): void {
    lines.close();
    onMisuse(reason);
  }
  const read = (line: string) => {
    // The process has ended within the line.
    if (input.readableEnded) return;
    const weight = weightOf(line);
    if (weight === undefined) return refuse('it sends more than it may at once');
    let message: unknown;
    try {
      message = copies.decode(line);
    } catch {
      return refuse('it sends something unreadable');
    }
    onMessage(message, weight);
  };

  input.on('data', () => {
    from = performance.now();
  });
  const lines = readNdjsonLines(input, read, {
    onError: () => refuse('it sends a message without an end'),
  });
  input.on('data', () => {
    busy = Math.max(0, busy - (from - restsSince) / 2);
    restsSince = performance.now();
    busy += restsSince - from;
    if (busy < BUSY_MS) return;
    input.pause();
    setTimeout(() => input.resume(), busy * 2);
  });
}

/** Reads what a child says, no faster than anybody could want to keep it. */
function hear(output: Readable, heard: Emitter<string>): void {
  let size = 0;
  output.setEncoding('utf8').on('data', (text: string) => {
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
  readonly #child: Child;
  readonly #message = new Emitter<unknown>();
  readonly #stdout = new Emitter<string>();
  readonly #stderr = new Emitter<string>();
  readonly #exit = new Emitter<number | null>();

  #misuse: string | undefined;
  #received = 0;

  readonly onMessage = this.#message.event;
  readonly onStdout = this.#stdout.event;
  readonly onStderr = this.#stderr.event;
  readonly onExit = this.#exit.event;

  constructor(child: Child) {
    this.#child = child;
    const messages = child.stdio[3] as Readable;
    hear(child.stdout, this.#stdout);
    hear(child.stderr, this.#stderr);
    readMessages(
      messages,
      (message, weight) => {
        this.#received += weight;
        this.#message.emit(message);
      },
      (reason) => {
        this.#misuse = reason;
        this.kill();
      },
    );
    // A process that closes either way can't be reached any more. Mostly, it has just ended.
    const kill = () => this.kill();
    messages.on('end', kill).on('error', kill);
    child.stdin.on('error', kill);
    child.on('error', () => {});
    child.on('exit', (code) => this.#finish(code));
  }

  get misuse(): string | undefined {
    return this.#misuse;
  }

  get received(): number {
    return this.#received;
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  postMessage(message: unknown): void {
    const { stdin } = this.#child;
    if (!stdin.writable) throw new Error('the process is gone');
    const line = Buffer.from(`${copies.encode(message)}\n`);
    if (line.length > MAX_NDJSON_FRAME_BYTES) throw new Error('too much for one message');
    stdin.write(line);
  }

  get unread(): number {
    return this.#child.stdin.writableLength;
  }

  get isBehind(): boolean {
    return this.unread > MAX_UNREAD;
  }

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
        stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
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
