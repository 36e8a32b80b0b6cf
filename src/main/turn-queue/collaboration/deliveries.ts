import { setImmediate as nextRound } from 'node:timers/promises';
import type { Backends } from '#main/core';
import { messageOf, stableCode } from '#shared/errors';
import type { CollaborationMessage, HostClient, HostMethods } from '#shared/host';
import { record, trimmed } from '#shared/values';
import { type AgentHostBridge, DESKTOP_PRINCIPAL } from '../bridge/bridge.ts';
import { PASSING_CODES } from '../bridge/runtime-port.ts';
import { failure } from './arguments.ts';

export interface DeliveryOptions {
  backends: Backends;
  bridge: AgentHostBridge;
  /** The turn that runs in the session. */
  getActiveTurn(sessionId: string): string | undefined;
  /** Stores what waits of the transcripts; answers whether nothing waits any more. */
  flushTranscript(): Promise<boolean>;
  isPluginLoaded(pluginId: string): boolean;
  isQuitting(): boolean;
  /** Something has changed between sessions, or only with the one that is named. */
  onChanged(sessionId?: string): void;
  log(message: string, data: unknown): void;
}

/** How far a message is that was sent to a session. */
export interface Delivery {
  /** The session that gets it. */
  sessionId: string;
  messageId: string;
  status: CollaborationMessage['status'];
  turnId?: string;
  /** For the agent that has sent it. */
  note?: string;
}

type Cancellation = Parameters<HostMethods['session.collaboration.cancel']>[0];

const MAX_ERROR_CHARACTERS = 2000;
const LEFT_TO_USER =
  'That session waits for its user: this begins once they go on there, or press "Send now".';
const PLUGIN_AWAY = 'PLUGIN_UNAVAILABLE';

const deliveryOf = ({ id, targetSessionId, status, turnId }: CollaborationMessage): Delivery => ({
  sessionId: targetSessionId,
  messageId: id,
  status,
  ...(turnId && { turnId }),
});

const codeOf = (error: unknown) => stableCode(error) ?? trimmed(record(error)?.code) ?? 'FAILED';

/**
 * Brings the messages of sessions to their targets, as turns of the target's queue, and reports
 * how those ended. The record of it all is host-core's: what fails here for a passing reason stays
 * on its list and is tried again with the next `drain`.
 */
export function createDeliveries(options: DeliveryOptions) {
  const { backends, bridge, isQuitting, onChanged, log } = options;
  /** By message: one delivery at a time. */
  const dispatching = new Map<string, Promise<Delivery>>();
  /** Messages whose senders wait for the answer, and so learn of a failure by it. */
  const awaited = new Set<string>();
  /** Turns whose end host-core does not know the outcome of yet. */
  const settlements = new Set<string>();
  /** Whether this run knows what an earlier one has left. */
  let hasLookedBack = false;
  let draining: Promise<void> | undefined;
  let isDirty = false;

  function requireHost(): HostClient {
    if (isQuitting()) throw failure('ABORTED', 'The application is shutting down');
    const host = backends.getHost();
    if (!host) throw failure('HOST_UNAVAILABLE', 'The host is unavailable');
    return host;
  }

  /** Throws when the operation has lost its reason or its host-core while it waited. */
  function checkCurrent(host: HostClient, signal?: AbortSignal): void {
    if (signal?.aborted || isQuitting()) {
      throw failure('ABORTED', 'The session operation was cancelled');
    }
    if (backends.getHost() !== host) {
      throw failure('HOST_UNAVAILABLE', 'The host restarted during the session operation');
    }
  }

  async function readMessage(host: HostClient, messageId: string): Promise<CollaborationMessage> {
    const { message } = await host.call('session.collaboration.message', { messageId });
    if (!message) throw failure('NOT_FOUND', 'Session message not found');
    return message;
  }

  /** A plugin is away for a moment while the application starts, or the plugin anew. */
  async function requirePlugin(host: HostClient, pluginId: string): Promise<void> {
    if (options.isPluginLoaded(pluginId)) return;
    const { plugins } = await host.call('plugins.list');
    if (plugins.some(({ id, enabled }) => id === pluginId && enabled)) {
      throw failure(PLUGIN_AWAY, 'The sending plugin does not run now');
    }
    throw failure('ABORTED', 'The sending plugin is no longer enabled');
  }

  async function startTurn(host: HostClient, message: CollaborationMessage) {
    const { id, targetSessionId, content, pluginId, permissionMode } = message;
    if (!backends.getSidecar()) {
      throw failure('HOST_UNAVAILABLE', 'The Agent runtime is unavailable');
    }
    const queue = bridge.queue.list(targetSessionId);
    if (queue.some(({ sessionMessageId }) => sessionMessageId === id)) return undefined;
    await requirePlugin(host, pluginId);
    const requestId = `session-message:${id}`;
    const { turn } = await bridge.agentHost.startTurn(DESKTOP_PRINCIPAL, {
      sessionId: targetSessionId,
      admission: 'queue',
      idempotencyKey: requestId,
      input: { text: content, sessionMessageId: id },
      permissionMode,
      context: { requestId },
    });
    return turn;
  }

  async function recordFailure(host: HostClient, messageId: string, error: unknown) {
    const text = `${codeOf(error)}: ${messageOf(error)}`.slice(0, MAX_ERROR_CHARACTERS);
    try {
      const isKnown = awaited.has(messageId);
      const failed = { messageId, error: text, ...(isKnown && { isKnown }) };
      await host.call('session.collaboration.fail', failed);
    } catch (saveError) {
      const data = { messageId, error: messageOf(saveError) };
      log('Session delivery failure could not be saved', data);
    }
  }

  async function deliver(messageId: string, signal?: AbortSignal): Promise<Delivery> {
    const host = requireHost();
    let message: CollaborationMessage | undefined;
    try {
      checkCurrent(host, signal);
      message = await readMessage(host, messageId);
      checkCurrent(host, signal);
      const turn = message.status === 'queued' ? await startTurn(host, message) : undefined;
      if (!turn) return deliveryOf(message);
      checkCurrent(host);
      const current = await readMessage(host, messageId);
      if (signal?.aborted) {
        const { targetSessionId: sessionId, pluginId } = message;
        await cancel({ sessionId, messageId, pluginId });
      }
      onChanged();
      const isLeft = bridge.agentHost.isLeftToUser(turn.id);
      return { ...deliveryOf(current), ...(isLeft && { note: LEFT_TO_USER }) };
    } catch (error) {
      // The next run goes on where this one stops, and a notice waits for room in a full queue, or until
      // the user goes on who has stopped the session just then.
      const isPassing =
        isQuitting() ||
        backends.getHost() !== host ||
        codeOf(error) === PLUGIN_AWAY ||
        (message?.kind === 'completion' && PASSING_CODES.has(codeOf(error)));
      if (!isPassing) await recordFailure(host, messageId, error);
      throw error;
    }
  }

  /** Puts a message into the queue of its session. Who asks twice gets the same answer. */
  function dispatch(messageId: string, signal?: AbortSignal): Promise<Delivery> {
    const running = dispatching.get(messageId);
    if (running) return running;
    const delivery = deliver(messageId, signal).finally(() => dispatching.delete(messageId));
    dispatching.set(messageId, delivery);
    return delivery;
  }

  /** Takes messages back, and stops the turns that work on them. Their sessions stay. */
  async function cancel(request: Cancellation) {
    const host = requireHost();
    const cancelled = await host.call('session.collaboration.cancel', request);
    checkCurrent(host);
    const { sessionId, messageIds, runningTurnIds } = cancelled;
    for (const messageId of messageIds) {
      await bridge.queue.cancelSessionMessage(sessionId, messageId);
    }
    for (const turnId of runningTurnIds) {
      if (options.getActiveTurn(sessionId) !== turnId) continue;
      await bridge.interruptSessionMessage(sessionId, turnId);
    }
    onChanged();
    return { sessionId, cancelled: true, sessionRetained: true };
  }

  async function settleTurns(host: HostClient): Promise<void> {
    // Host-core reads the outcome from the transcript, so that has to be whole.
    if (settlements.size === 0 || !(await options.flushTranscript())) return;
    checkCurrent(host);
    for (const turnId of settlements) {
      await host.call('session.collaboration.settle', { turnId });
      settlements.delete(turnId);
    }
  }

  /** After a restart, messages wait for the user as prompts do. */
  function leaveToUser(left: readonly CollaborationMessage[]): void {
    for (const { id, targetSessionId } of left) {
      if (!awaited.has(id)) bridge.agentHost.leaveToUser(targetSessionId);
    }
  }

  async function drainOnce(): Promise<void> {
    const host = requireHost();
    await settleTurns(host);
    const { messages } = await host.call('session.collaboration.pending');
    checkCurrent(host);
    if (!hasLookedBack) leaveToUser(messages);
    hasLookedBack = true;
    // While the agent restarts, the messages just wait.
    if (!backends.getSidecar()) return;
    await Promise.all(
      messages.map(({ id: messageId }) =>
        dispatch(messageId).catch((error) => {
          const data = { messageId, error: messageOf(error) };
          log('Session completion delivery is pending or failed', data);
        }),
      ),
    );
  }

  async function drainAll(): Promise<void> {
    try {
      while (isDirty && backends.getHost() && !isQuitting()) {
        isDirty = false;
        await drainOnce();
      }
    } finally {
      draining = undefined;
    }
  }

  /** Delivers and reports whatever waits, also what comes to wait meanwhile. */
  function drain(): Promise<void> {
    isDirty = true;
    draining ??= Promise.resolve().then(drainAll);
    return draining;
  }

  return {
    requireHost,
    checkCurrent,
    cancel,
    drain,

    /** Delivers what a session has just sent. */
    async send(messageId: string, signal?: AbortSignal): Promise<Delivery> {
      awaited.add(messageId);
      try {
        return await dispatch(messageId, signal);
      } finally {
        awaited.delete(messageId);
      }
    },

    /** A turn has ended, and host-core knows it. */
    async settle(sessionId: string, turnId: string): Promise<void> {
      if (!backends.getHost() || isQuitting()) return;
      settlements.add(turnId);
      await nextRound();
      await drain();
      onChanged(sessionId);
    },
  };
}
