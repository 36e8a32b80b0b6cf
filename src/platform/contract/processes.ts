import type { Event } from './events.ts';

export interface UtilityProcessOptions {
  /** The name that the system's process list shows, where it can. */
  serviceName: string;
  args?: string[];
  /** The complete environment: nothing is inherited. */
  env: Record<string, string>;
}

/** A script in a process of its own that exchanges structured copies with its parent. */
export interface UtilityProcess {
  readonly pid: number | undefined;
  /** Whole and in order; throws when the process is gone or the value cannot be copied. */
  postMessage(message: unknown): void;
  kill(): void;
  readonly onMessage: Event<unknown>;
  readonly onStdout: Event<string>;
  readonly onStderr: Event<string>;
  /** Once; null when a signal ended the process. */
  readonly onExit: Event<number | null>;
}

export interface UtilityProcesses {
  spawn(entryFile: string, options: UtilityProcessOptions): UtilityProcess;
}
