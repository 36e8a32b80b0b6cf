import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import os, { constants } from 'node:os';
import process from 'node:process';
import { Readable } from 'node:stream';
import v8 from 'node:v8';
import { createCopies } from '#shared/copies';
import type { MessageFromPlugin, MessageToPlugin, PluginHostLog } from '#shared/plugins';
import { readNdjsonLines, weightOf } from '#shared/rpc';

/** Where the main process reads. A stream would need the permission for the network. */
const OUTPUT = 3;

/** Lines for the log in one second; the others are counted. */
const LOG_LIMIT = 100;
const LOG_LINE_LIMIT = 8000;

/** The way to the main process, taken out of the reach of the plugin's code. */
export interface Port {
  /** Answers what the message weighs. Fails when it is too large for the main process. */
  send(message: MessageFromPlugin): number;
  /** Hears of every message, each in a turn of its own: what an answer sets off comes before the next. */
  listen(onMessage: (message: MessageToPlugin) => void): void;
  log(level: PluginHostLog['level'], text: unknown): void;
}

/**
 * The runtime's permissions leave out signals, one of which would end the application; priorities,
 * which would make it wait for all others; and the engine's flags, by which it writes any file and no
 * longer looks after its memory. A plugin may reach its own process alone.
 */
function keepToOneself(): void {
  const { pid, _kill: send } = process as NodeJS.Process & {
    _kill(pid: number, signal: number): void;
  };
  for (const name of ['_kill', '_debugProcess']) Reflect.deleteProperty(process, name);
  const refuse = (message: string): never => {
    throw Object.assign(new Error(message), { code: 'ERR_ACCESS_DENIED' });
  };
  const assertOwn = (target: number) => {
    if (target !== pid) refuse('a plugin can not reach other processes');
  };
  process.kill = (target, signal = 'SIGTERM') => {
    assertOwn(target);
    send(pid, typeof signal === 'number' ? signal : constants.signals[signal as NodeJS.Signals]);
    return true;
  };
  const { setPriority } = os;
  os.setPriority = (target: number, priority?: number) => {
    if (priority !== undefined) assertOwn(target || pid);
    setPriority(priority ?? target);
  };
  v8.setFlagsFromString = () => refuse("a plugin can not set the engine's flags");
  syncBuiltinESMExports();
}

export function openPort(): Port {
  const { stdin } = process;
  const { writeSync } = fs;
  const copies = createCopies();
  // A library that asks something there would take the messages.
  Object.defineProperty(process, 'stdin', { value: Readable.from([]) });
  keepToOneself();

  let second = 0;
  let lines = 0;

  function send(message: MessageFromPlugin): number {
    const line = copies.encode(message);
    const weight = weightOf(line);
    if (weight === undefined) {
      throw Object.assign(new Error('too much for one call'), { code: 'LIMIT_EXCEEDED' });
    }
    const bytes = Buffer.from(`${line}\n`);
    for (let from = 0; from < bytes.length; ) from += writeSync(OUTPUT, bytes, from);
    return weight;
  }

  return {
    send,

    listen(onMessage) {
      readNdjsonLines(stdin, (line) => {
        setImmediate(() => onMessage(copies.decode(line) as MessageToPlugin));
      });
      stdin.on('end', () => process.exit());
    },

    log(level, text) {
      const now = Math.floor(performance.now() / 1000);
      if (now !== second) {
        if (lines > LOG_LIMIT) {
          const message = `${lines - LOG_LIMIT} more lines in one second were dropped`;
          send({ t: 'log', level: 'warn', message });
        }
        second = now;
        lines = 0;
      }
      lines += 1;
      if (lines <= LOG_LIMIT) {
        send({ t: 'log', level, message: String(text).slice(0, LOG_LINE_LIMIT) });
      }
    },
  };
}
