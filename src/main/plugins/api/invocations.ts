/*
 * Keeps running tool calls in one in-memory map, under random ids. `during` enters a call, hands
 * it to the work and takes it out when the work settles; meanwhile `find` turns an id sent by the
 * plugin back into that call. Cancelling a session or a run goes through the same map. An entry
 * leaves by its own `cancel`, which also aborts its signal, so what `find` returns has not been
 * aborted yet.
 */
import { randomUUID } from 'node:crypto';
import { CodedError } from '#shared/errors';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import type { PluginToolInvocation } from './handler.ts';

const aborted = (reason: string) => new CodedError('PLUGIN_TOOL_ABORTED', reason);

/** The tools of plugins that the agent uses at the moment. */
export interface PluginToolInvocations {
  /** Runs a tool. It is cancelled with the caller's signal, with its session, and with the run. */
  during<Result>(
    call: Pick<PluginToolInvocation, 'run' | 'toolName' | 'sessionId' | 'turnId'>,
    signal: AbortSignal | undefined,
    work: (invocation: PluginToolInvocation) => Promise<Result>,
  ): Promise<Result>;
  /** The call that an id stands for. Refuses one that is over, or belongs to another run. */
  find(run: LoadedPlugin, id: unknown): PluginToolInvocation;
  cancelSession(sessionId: string, reason: string): void;
  cancelOwner(run: LoadedPlugin, reason: string): void;
}

export function createPluginToolInvocations(): PluginToolInvocations {
  const active = new Map<string, PluginToolInvocation & { cancel(reason: unknown): void }>();

  function cancelWhere(test: (invocation: PluginToolInvocation) => boolean, reason: string): void {
    // Goes over a copy, because `cancel` deletes from the map and abort listeners run
    // synchronously.
    for (const invocation of [...active.values()]) {
      if (test(invocation)) invocation.cancel(aborted(reason));
    }
  }

  return {
    async during(call, signal, work) {
      const controller = new AbortController();
      const id = randomUUID();
      // The delete decides who comes first: a second cancel finds no entry, so the first reason
      // stays.
      const cancel = (reason: unknown) => {
        if (active.delete(id)) controller.abort(reason);
      };
      const follow = () => cancel(signal?.reason ?? aborted('Tool execution aborted'));
      const invocation = { ...call, id, signal: controller.signal, cancel };
      active.set(id, invocation);
      signal?.addEventListener('abort', follow, { once: true });
      // A signal that is already aborted fires no event. The work still starts, but with an
      // aborted signal and an id that `find` refuses.
      if (signal?.aborted) follow();
      try {
        return await work(invocation);
      } finally {
        signal?.removeEventListener('abort', follow);
        // Runs after success too, so host calls left open under this tool end with it.
        cancel(aborted('Plugin tool invocation finished'));
      }
    },

    find(run, id) {
      const invocation = typeof id === 'string' ? active.get(id) : undefined;
      if (!invocation) throw aborted('Unknown or expired plugin tool invocation');
      if (invocation.run === run) return invocation;
      throw aborted('Plugin tool invocation does not belong to this host process');
    },

    cancelSession: (sessionId, reason) =>
      cancelWhere((invocation) => invocation.sessionId === sessionId, reason),
    cancelOwner: (run, reason) => cancelWhere((invocation) => invocation.run === run, reason),
  };
}
