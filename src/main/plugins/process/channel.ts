import type { UtilityProcess } from '#platform';
import { CodedError, stableCode } from '#shared/errors';
import {
  type HostApiCall,
  MAX_UNANSWERED_WEIGHT,
  PLUGIN_CALL_TIMEOUTS_MS,
  PLUGIN_LOAD_TIMEOUT_MS,
  type PluginHostCall,
  type PluginHostEvent,
  type PluginHostInit,
  type PluginHostResult,
  pluginFailure,
  readPluginMessage,
} from '#shared/plugins';
import { createLineLimit, type LogLine } from './log-lines.ts';
import { createPace } from './pace.ts';

/**
 * Most calls that wait at once. The plugin's process holds back all beyond a thousand, unless it was
 * tampered with.
 */
const MAX_WAITING = 5000;
/**
 * Most that waiting calls weigh. The plugin's process holds back all beyond half of it; calls whose
 * tool has just ended may come on top.
 */
const MAX_WEIGHT = 2 * MAX_UNANSWERED_WEIGHT;
/** Most messages in one second that nobody waits for, such as lines of the log. */
const MAX_STRAY = 5000;
/** A process that has not read its messages for so long will not do so any more. */
const DEAF_MS = 10_000;
/** After an unanswered question, a process whose code still runs answers another one in this time. */
const SIGN_OF_LIFE_MS = 5000;
/** Code that loops would keep a core busy for ever without anybody asking it something. */
const PULSE_MS = 60_000;
/** Work without a pause may be meant, for so long. */
const MAX_WORK_MS = 30_000;

type WithoutId<Message> = Message extends unknown ? Omit<Message, 'id'> : never;
type Question = WithoutId<PluginHostInit | PluginHostCall>;
type Outcome = { value: unknown } | { error: unknown };

export interface ChannelOptions {
  process: UtilityProcess;
  pluginId: string;
  /** Answers a call of the plugin's code. */
  answer(call: HostApiCall): unknown;
  log(line: LogLine): void;
  /** The process hangs, or floods this one: there is no use in it any more. */
  onLost(reason: string): void;
}

export interface AskOptions {
  signal?: AbortSignal;
  /** In place of the usual limit. */
  timeoutMs?: number;
}

/** The conversation between the main process and the process of one run. */
export interface Channel {
  sendToChild(question: Question, options?: AskOptions): Promise<unknown>;
  /** Lost while the process does not keep up. */
  tell(event: PluginHostEvent): void;
  /** Fails all that still waits. Nothing is asked or answered from now on. */
  close(error: Error): void;
}

export function createChannel(options: ChannelOptions): Channel {
  const { process, pluginId } = options;
  const waiting = new Map<string, (outcome: Outcome) => void>();
  const log = createLineLimit(options.log);
  const calls = createPace(answer, () => process.isBehind);
  let next = 1;
  let closed: Error | undefined;
  let deafSince: number | undefined;
  let isLooking = false;
  let second = 0;
  let stray = 0;
  let received = 0;
  let unanswered = 0;

  function countStray(): void {
    const now = Math.floor(performance.now() / 1000);
    if (now !== second) stray = 0;
    second = now;
    stray += 1;
    if (stray > MAX_STRAY) options.onLost('it floods the application with messages');
  }

  function send(result: PluginHostResult): void {
    if (!closed) process.postMessage(result);
  }

  /** Most answers are there at once, and wait for nothing. */
  function answer({ call, weight }: { call: HostApiCall; weight: number }): void {
    const { id } = call;
    const refuse = (error: unknown) => {
      try {
        send({ t: 'res', id, ok: false, error: pluginFailure(error, 'PLUGIN_API_FAILED') });
      } catch {
        // The process is gone: its end is about to be announced.
      }
    };
    const succeed = (value: unknown) => send({ t: 'res', id, ok: true, value: value ?? null });
    const forget = () => {
      unanswered -= weight;
    };
    try {
      const result = options.answer(call);
      if (result instanceof Promise) {
        result.then(succeed).catch(refuse).finally(forget);
        return;
      }
      succeed(result);
    } catch (error) {
      refuse(error);
    }
    forget();
  }

  const stopListening = process.onMessage((given) => {
    const weight = process.received - received;
    received += weight;
    const message = readPluginMessage(given);
    if (closed) return;
    if (!message) return countStray();
    if (message.t === 'log') {
      countStray();
      const { level, message: text } = message;
      return log({ api: 'plugin.log', level, message: text });
    }
    if (message.t === 'call') {
      unanswered += weight;
      const waitingCalls = calls.add({ call: message, weight });
      if (waitingCalls > MAX_WAITING || unanswered > MAX_WEIGHT) {
        options.onLost('it floods the application with calls');
      }
      return;
    }
    const settle = waiting.get(message.id);
    if (!settle) return countStray();
    settle(
      message.ok
        ? { value: message.value }
        : { error: new CodedError(message.error.code, message.error.message) },
    );
  });
  const logOutput = (level: LogLine['level']) => (text: string) => {
    if (text.trim()) log({ api: 'plugin.stdio', level, message: text.trimEnd() });
  };
  process.onStdout(logOutput('info'));
  process.onStderr(logOutput('error'));

  /** Gives up a process whose code loops: others answer any question, if only by a refusal. */
  async function lookForLife(timeoutMs: number): Promise<void> {
    if (isLooking || closed) return;
    isLooking = true;
    const question = { t: 'call', method: 'service.stop', payload: { id: '' } } as const;
    await sendToChild(question, { timeoutMs }).catch((error) => {
      if (stableCode(error) === 'TIMEOUT') options.onLost('it does not answer any more');
    });
    isLooking = false;
  }

  function sendToChild(
    question: Question,
    { signal, timeoutMs }: AskOptions = {},
  ): Promise<unknown> {
    const invocationId = question.t === 'call' ? question.invocationId : undefined;
    const usualMs =
      question.t === 'call' ? PLUGIN_CALL_TIMEOUTS_MS[question.method] : PLUGIN_LOAD_TIMEOUT_MS;

    return new Promise((resolve, reject) => {
      if (closed) return reject(closed);
      if (signal?.aborted) return reject(signal.reason);
      const id = `h${next++}`;

      function settle(outcome: Outcome): void {
        clearTimeout(timer);
        waiting.delete(id);
        signal?.removeEventListener('abort', abort);
        if ('error' in outcome) reject(outcome.error);
        else resolve(outcome.value);
      }
      function giveUp(error: Error): void {
        settle({ error });
        if (invocationId === undefined) return;
        try {
          process.postMessage({ t: 'cancel', invocationId, reason: error.message });
        } catch {
          // The process is gone, and the tool with it.
        }
      }
      function abort(): void {
        const usual = new CodedError('PLUGIN_TOOL_ABORTED', 'Plugin tool execution aborted');
        giveUp(signal?.reason instanceof Error ? signal.reason : usual);
      }
      const limitMs = timeoutMs ?? usualMs;
      const timer = setTimeout(() => {
        const seconds = Math.round(limitMs / 1000);
        const what = question.t === 'init' ? 'finish onLoad' : `answer ${question.method}`;
        const message = `plugin ${pluginId} did not ${what} within ${seconds} seconds`;
        giveUp(new CodedError('TIMEOUT', message));
        void lookForLife(SIGN_OF_LIFE_MS);
      }, limitMs);

      waiting.set(id, settle);
      signal?.addEventListener('abort', abort, { once: true });
      try {
        process.postMessage({ ...question, id });
      } catch (error) {
        settle({ error });
      }
    });
  }

  const pulse = setInterval(() => void lookForLife(MAX_WORK_MS), PULSE_MS).unref();

  return {
    sendToChild,

    tell(event) {
      if (closed) return;
      if (process.isBehind) {
        deafSince ??= performance.now();
        if (performance.now() - deafSince > DEAF_MS) {
          options.onLost('it does not read its messages');
        }
        return;
      }
      deafSince = undefined;
      try {
        process.postMessage(event);
      } catch {
        // The process is gone: its end is about to be announced.
      }
    },

    close(error) {
      if (closed) return;
      closed = error;
      stopListening();
      clearInterval(pulse);
      calls.stop();
      for (const settle of [...waiting.values()]) settle({ error });
    },
  };
}
