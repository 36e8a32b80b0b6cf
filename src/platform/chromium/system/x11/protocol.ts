import type { MessagePort } from 'node:worker_threads';
import type { Point } from '#platform';
import type { Accelerator } from '../accelerators.ts';

/** Services of the thread that talks to the X server. */
export interface DisplayServices {
  grab(name: string, accelerator: Accelerator): Promise<boolean>;
  release(name: string): void;
  /** Gives a window the keyboard before a press on the frame around it arrives there. */
  focusOnPress(frame: number, window: number): void;
  pointer(): Promise<Point>;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  clearText(): Promise<void>;
}

export type ServiceName = keyof DisplayServices;

export interface Request {
  id: number;
  name: ServiceName;
  args: unknown[];
  /** The asker's thread stands still until the answer is there. */
  isSynchronous: boolean;
}

export interface Answer {
  id: number;
  value?: unknown;
  error?: string;
}

export interface WorkerInput {
  /** Answers to synchronous requests. */
  answers: MessagePort;
  /** Counts those answers. */
  counter: Int32Array<SharedArrayBuffer>;
}

/** Besides answers: the connection stands, or a shortcut was pressed. */
export type Notice = { isReady: true } | { pressed: string } | Answer;
