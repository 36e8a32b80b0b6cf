import { syncBuiltinESMExports } from 'node:module';
import os, { constants } from 'node:os';
import process from 'node:process';
import type { MessageFromPlugin, PluginHostLog } from '#shared/plugins';

/** One message may carry this much text and bytes. The main process would stand still for more. */
const MESSAGE_LIMIT = 32 * 1024 * 1024;
/** Lines for the log in one second; the others are counted. */
const LOG_LIMIT = 100;
const LOG_LINE_LIMIT = 8000;

/** The way to the main process, taken out of the reach of the plugin's code. */
export interface Port {
  /** Fails when the message can't be copied, or is too large for the main process. */
  send(message: MessageFromPlugin): void;
  log(level: PluginHostLog['level'], text: unknown): void;
}

/** Whether a value weighs more than a message may, by a rough count that ends at the limit. */
function isTooLarge(message: unknown): boolean {
  let weight = 0;
  const seen = new Set<object>();
  const waiting: unknown[] = [message];
  while (waiting.length > 0 && weight <= MESSAGE_LIMIT) {
    const value = waiting.pop();
    weight += 8;
    if (typeof value === 'string') weight += value.length;
    if (typeof value !== 'object' || value === null || seen.has(value)) continue;
    seen.add(value);
    if (ArrayBuffer.isView(value)) weight += value.byteLength;
    else if (value instanceof ArrayBuffer) weight += value.byteLength;
    else if (value instanceof Map) for (const [key, part] of value) waiting.push(key, part);
    else if (Array.isArray(value) || value instanceof Set)
      for (const part of value) waiting.push(part);
    else for (const key in value) waiting.push(key, (value as Record<string, unknown>)[key]);
  }
  return weight > MESSAGE_LIMIT;
}

/** Messages of a few short fields need no counting. */
const isShort = (value: unknown) =>
  (typeof value === 'string' && value.length < 1000) || typeof value !== 'object' || value === null;

/**
 * The runtime's permissions leave out signals, one of which would end the application, and priorities,
 * which would make it wait for all others. A plugin may reach its own process alone.
 */
function keepToOneself(): void {
  const { pid, _kill: send } = process as NodeJS.Process & {
    _kill(pid: number, signal: number): void;
  };
  for (const name of ['_kill', '_debugProcess']) Reflect.deleteProperty(process, name);
  const assertOwn = (target: number) => {
    if (target === pid) return;
    const code = 'ERR_ACCESS_DENIED';
    throw Object.assign(new Error('a plugin can not reach other processes'), { code });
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
      if (!isSmall && isTooLarge(content)) {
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
