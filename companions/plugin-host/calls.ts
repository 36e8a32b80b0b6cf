/*
 * Numbers the plugin's calls, sends them through a port and settles each promise when its answer
 * comes. A call goes out at once or, when too much is unanswered, joins a queue that `take` drains
 * whenever an answer or rejection makes room. Calls made inside `within` belong to that invocation
 * through the async context, and are rejected together when it ends or is cancelled.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import {
  type HostApiCall,
  MAX_UNANSWERED_WEIGHT,
  type PluginHostCancel,
  type PluginHostResult,
} from '#shared/plugins';
import type { Port } from './port.ts';

/** More calls than these wait here until one is answered. */
const MAX_CALLS_AT_ONCE = 1000;

export const coded = (code: string, message: string) => Object.assign(new Error(message), { code });

/** One call of a tool by the agent. What its code asks of the application is asked on its behalf. */
interface Invocation {
  id: string;
  controller: AbortController;
}

interface Waiting {
  invocation: Invocation | undefined;
  resolve(value: unknown): void;
  reject(error: unknown): void;
}

interface Sent extends Waiting {
  weight: number;
}

type Cancel = Pick<PluginHostCancel, 'invocationId' | 'reason'>;

/** The calls of the plugin's code to the application. */
export interface Calls {
  call(api: string, ...args: unknown[]): Promise<unknown>;
  settle(result: PluginHostResult): void;
  /** Runs a tool: until it is done, its calls carry the id. */
  within(id: unknown, run: (signal: AbortSignal) => unknown): Promise<unknown>;
  /** Runs anything else, which belongs to no tool. */
  outside<Result>(run: () => Result): Result;
  cancelInvocation(cancel: Cancel): void;
  cancelAll(reason: string): void;
}

export function createCalls(port: Port): Calls {
  const waiting = new Map<string, Sent>();
  const invocations = new Map<string, Invocation>();
  const context = new AsyncLocalStorage<Invocation | undefined>();
  const queue: (() => void)[] = [];
  let next = 1;
  let weight = 0;

  // The weight of a message is known only once it is sent, so the last one may go past the limit.
  const maySend = () => waiting.size < MAX_CALLS_AT_ONCE && weight < MAX_UNANSWERED_WEIGHT;

  function take(id: string): Sent | undefined {
    const found = waiting.get(id);
    if (!found) return undefined;
    waiting.delete(id);
    weight -= found.weight;
    // One answer can free room for several. Calls of an ended invocation are rejected by `send`
    // and take no room, so the loop runs on past them.
    while (queue.length > 0 && maySend()) queue.shift()?.();
    return found;
  }

  function rejectInvocationCalls(invocation: Invocation, error: Error): void {
    // Taking entries out during the loop is allowed for a map. The invocation must already be gone
    // from `invocations`, or the freed room would go to its own queued calls.
    for (const [id, call] of waiting) {
      if (call.invocation === invocation) take(id)?.reject(error);
    }
  }

  function send(api: string, args: unknown[], call: Waiting): void {
    const { invocation } = call;
    // The call may have waited in the queue for longer than its tool ran.
    if (invocation && !invocations.has(invocation.id)) {
      const { aborted, reason } = invocation.controller.signal;
      const finished = coded('PLUGIN_TOOL_ABORTED', 'Plugin tool invocation finished');
      call.reject(aborted ? reason : finished);
      return;
    }
    const id = `c${next++}`;
    const message: HostApiCall = { t: 'call', id, api, args };
    if (invocation) message.invocationId = invocation.id;
    try {
      const sent = { ...call, weight: port.send(message) };
      waiting.set(id, sent);
      weight += sent.weight;
    } catch (error) {
      call.reject(error);
    }
  }

  function cancelInvocation({ invocationId, reason }: Cancel): void {
    const invocation = invocations.get(invocationId);
    if (!invocation) return;
    invocations.delete(invocationId);
    const error = coded('PLUGIN_TOOL_ABORTED', reason || 'Plugin tool execution aborted');
    // Aborted before the calls are rejected, so that those still queued find this same error as
    // the reason.
    invocation.controller.abort(error);
    rejectInvocationCalls(invocation, error);
  }

  return {
    call: (api, ...args) =>
      new Promise((resolve, reject) => {
        // The context is read now, since the queued function runs later, in that of whoever made
        // room.
        const call = { invocation: context.getStore(), resolve, reject };
        if (maySend()) send(api, args, call);
        else queue.push(() => send(api, args, call));
      }),

    settle(result) {
      // An answer to a call that was already rejected finds nothing and is dropped.
      const call = take(result.id);
      if (result.ok) return call?.resolve(result.value);
      const { code, message } = result.error;
      call?.reject(coded(code || 'UNKNOWN', message || 'plugin host call failed'));
    },

    async within(id, run) {
      if (typeof id !== 'string' || id === '' || invocations.has(id)) {
        throw coded('PLUGIN_TOOL_ABORTED', 'A unique host tool invocation ID is required');
      }
      const invocation = { id, controller: new AbortController() };
      invocations.set(id, invocation);
      try {
        // Without `await` here, `finally` would run at once and reject the calls of a tool still
        // at work.
        return await context.run(invocation, () => run(invocation.controller.signal));
      } finally {
        invocations.delete(id);
        rejectInvocationCalls(
          invocation,
          coded('PLUGIN_TOOL_ABORTED', 'Plugin tool invocation finished'),
        );
      }
    },

    outside: (run) => context.run(undefined, run),
    cancelInvocation,
    cancelAll(reason) {
      for (const invocationId of [...invocations.keys()]) {
        cancelInvocation({ invocationId, reason });
      }
    },
  };
}
