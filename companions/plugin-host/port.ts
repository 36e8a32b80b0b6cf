import { syncBuiltinESMExports } from 'node:module';
import os, { constants } from 'node:os';
import process from 'node:process';
import v8 from 'node:v8';
import type { MessageFromPlugin, PluginHostLog } from '#shared/plugins';
import { isTooHeavy } from '#shared/values';

/** Lines for the log in one second; the others are counted. */
const LOG_LIMIT = 100;
const LOG_LINE_LIMIT = 8000;

/** The way to the main process, taken out of the reach of the plugin's code. */
export interface Port {
  /** Fails when the message can't be copied, or is too large for the main process. */
  send(message: MessageFromPlugin): void;
  log(level: PluginHostLog['level'], text: unknown): void;
}

/** Messages of a few short fields need no counting. */
const isShort = (value: unknown) =>
  (typeof value === 'string' && value.length < 1000) || typeof value !== 'object' || value === null;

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
  // `send` finds its other parts by this object, where the plugin does not look.
  const channel: NodeJS.Process = Object.create(process, {
    send: { value: process.send },
    _send: { value: (process as unknown as Record<string, unknown>)._send },
  });
  for (const name of ['send', '_send', 'disconnect', '_disconnect']) {
    Reflect.deleteProperty(process, name);
  }
  keepToOneself();

  let second = 0;
  let lines = 0;

  function post(message: MessageFromPlugin): void {
    channel.send?.(message);
  }

  return {
    send(message) {
      const content =
        message.t === 'call' ? message.args : message.t === 'res' && message.ok && message.value;
      const isSmall = Array.isArray(content) ? content.every(isShort) : isShort(content);
      if (!isSmall && isTooHeavy(content)) {
        throw Object.assign(new Error('too much for one call'), { code: 'LIMIT_EXCEEDED' });
      }
      post(message);
    },

    log(level, text) {
      const now = Math.floor(performance.now() / 1000);
      if (now !== second) {
        if (lines > LOG_LIMIT) {
          const message = `${lines - LOG_LIMIT} more lines in one second were dropped`;
          post({ t: 'log', level: 'warn', message });
        }
        second = now;
        lines = 0;
      }
      lines += 1;
      if (lines <= LOG_LIMIT) {
        post({ t: 'log', level, message: String(text).slice(0, LOG_LINE_LIMIT) });
      }
    },
  };
}
