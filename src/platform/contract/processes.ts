import type { Event } from './events.ts';

export interface UtilityProcessOptions {
  /** The name that the system's process list shows, where it can. */
  serviceName: string;
  args?: string[];
  /** The complete environment: nothing is inherited. */
  env: Record<string, string>;
  /**
   * Folders that the script may use, free of links; its own file's is always readable. With this, all
   * else is refused to it: other files, the network, programs, threads and native code. It keeps a
   * careless script in bounds, and makes it hard for a bad one, but is no wall.
   */
  confinedTo?: { read: readonly string[]; write: readonly string[] };
  /** In megabytes. A script whose objects take more is ended. */
  heapLimit?: number;
}

/**
 * A script in a process of its own that exchanges copies (`#shared/copies`) with its parent, each a line
 * of text. It reads them from its standard input, and writes its own to descriptor 3.
 */
export interface UtilityProcess {
  readonly pid: number | undefined;
  /** Whole and in order; throws when the process is gone, and for more than a line may carry. */
  postMessage(message: unknown): void;
  /** What was sent to the process and waits in memory, since it is busy. In bytes. */
  readonly unread: number;
  /** The process does not keep up with its messages. */
  readonly isBehind: boolean;
  /** Ends it at once, whatever it is at, with all that it has started. */
  kill(): void;
  readonly onMessage: Event<unknown>;
  /** What all of its messages weigh, up to the one that is being announced: its characters and more. */
  readonly received: number;
  readonly onStdout: Event<string>;
  readonly onStderr: Event<string>;
  /** Why this side has ended it by itself: it sent what no script may send. */
  readonly misuse?: string | undefined;
  /** Once; null when a signal ended the process. */
  readonly onExit: Event<number | null>;
}

/** None outlives the application, not even when that is killed. They yield to it on a busy machine. */
export interface UtilityProcesses {
  spawn(entryFile: string, options: UtilityProcessOptions): UtilityProcess;
}
