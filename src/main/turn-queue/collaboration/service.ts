/*
 * Answers the session operations that plugins call on behalf of agents. `invoke` checks the caller
 * and the arguments, host-core stores a message or looks one up, and the deliveries bring stored
 * messages into the queues of their target sessions. Spawning and sending also need the turn that
 * runs in the calling session, while the other operations need just a plugin id. Status, list and
 * result drain first, so that their answers take in what was still waiting to be delivered or
 * reported.
 */
import { randomUUID } from 'node:crypto';
import type { CollaborationSource, HostClient } from '#shared/host';
import type { ProviderRow } from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { type JsonRecord, record } from '#shared/values';
import { failure, messageKind, optionalFlag, optionalText, requiredText } from './arguments.ts';
import { createDeliveries, type DeliveryOptions } from './deliveries.ts';
import { readSessionCollaboration } from './status.ts';

/** A model that a plugin can choose. */
interface ReadyModel {
  /** "<provider id>/<model id>". */
  key: string;
  /** The user lets agents choose it for a subagent. */
  availableForSubagents: boolean;
  /**
   * Has the same effect as `availableForSubagents` when a plugin names the model, but comes second
   * when it names none.
   */
  isDefault: boolean;
}

export interface SessionCollaborationOptions extends DeliveryOptions {
  /** In the order of the providers. */
  listReadyPluginModels(providers: ProviderRow[], settings: AppSettings): ReadyModel[];
}

/** A call of the desktop control. */
export interface CollaborationCall {
  operation: string;
  args: unknown[];
  source?: string;
  /** The plugin that calls, and the agent's tool call that it serves just now. */
  pluginContext?: {
    pluginId?: string;
    sessionId?: string;
    turnId?: string;
    invocationId?: string;
  };
  signal?: AbortSignal;
}

/** Lets the agents of sessions work together, through the plugins that serve them. */
export interface SessionCollaboration {
  /** Runs one operation of `SESSION_COLLABORATION_OPERATIONS`. */
  invoke(call: CollaborationCall): Promise<unknown>;
  /** Delivers the messages that wait. */
  drain(): Promise<void>;
  /** A turn has ended, perhaps one that has worked on a message. */
  settle(sessionId: string, turnId: string): Promise<void>;
}

export function createSessionCollaborationService(
  options: SessionCollaborationOptions,
): SessionCollaboration {
  const deliveries = createDeliveries(options);
  const { requireHost, checkCurrent, drain } = deliveries;

  /** Only the turn that runs may speak for its session, and only while the plugin serves it. */
  function sourceOf({ pluginContext = {} }: CollaborationCall): CollaborationSource {
    const { pluginId, sessionId, turnId, invocationId } = pluginContext;
    const isServing = pluginId && sessionId && turnId && invocationId;
    // A turn that has ended, or been followed by another, no longer matches here, so a late call
    // of its tool is refused.
    if (!isServing || options.getActiveTurn(sessionId) !== turnId) {
      throw failure(
        'PERMISSION_DENIED',
        'Sending requires an active, host-authenticated Agent tool invocation',
      );
    }
    // The limit travels with the message and becomes the permission mode of the turn it starts, so
    // a limited turn can't get round its limit through another session.
    const permissionMode = options.bridge.agentHost.limitOf(turnId);
    return {
      pluginId,
      sourceSessionId: sessionId,
      sourceTurnId: turnId,
      ...(permissionMode && { permissionMode }),
    };
  }

  async function chooseModel(host: HostClient, modelKey: string | undefined) {
    const [{ providers }, settings] = await Promise.all([
      host.call('providers.list', { includeDisabled: false }),
      host.call('settings.get'),
    ]);
    const models = options.listReadyPluginModels(providers, settings);
    // A named key has to match exactly and never falls back to another model. Without one, the
    // first model open to subagents is taken, then the default.
    const model = modelKey
      ? models.find(({ key }) => key === modelKey)
      : (models.find(({ availableForSubagents }) => availableForSubagents) ??
        models.find(({ isDefault }) => isDefault));
    if (!model) throw failure('MODEL_NOT_CONFIGURED', 'No matching configured model is available');
    // Reached only with a `modelKey`, since both choices made without one pass this test.
    if (!model.availableForSubagents && !model.isDefault) {
      throw failure(
        'PERMISSION_DENIED',
        `Model "${modelKey}" is not enabled for AI delegation. Turn on "Available for AI delegation" for it in model settings, or omit modelKey to inherit.`,
      );
    }
    // Only the first slash separates, because a model id may hold more of them: 'p/team/helper'
    // gives 'p' and 'team/helper'.
    const slash = model.key.indexOf('/');
    return { providerId: model.key.slice(0, slash), modelId: model.key.slice(slash + 1) };
  }

  // The source is checked before the arguments, so a caller that may not send learns that first.
  // Without a key of its own, each call gets a new random one and so counts as a separate request.
  const sentBy = (call: CollaborationCall, data: JsonRecord, text: 'task' | 'content') => ({
    ...sourceOf(call),
    content: requiredText(data, text),
    notifyOnCompletion: optionalFlag(data, 'notifyOnCompletion'),
    idempotencyKey: optionalText(data, 'idempotencyKey') ?? randomUUID(),
  });

  /** Makes a session for a task. */
  async function spawn(call: CollaborationCall, host: HostClient, data: JsonRecord) {
    const sent = sentBy(call, data, 'task');
    const title = optionalText(data, 'title');
    const model = await chooseModel(host, optionalText(data, 'modelKey'));
    // Choosing the model took time, in which the call may have been cancelled, host-core replaced
    // or the turn ended. This line catches the first two, and the second `sourceOf` below throws
    // for the third, all before a session is made.
    checkCurrent(host, call.signal);
    const request = { ...sent, ...sourceOf(call), ...model, title };
    const { message } = await host.call('session.collaboration.spawn', request);
    return deliveries.send(message.id, call.signal);
  }

  async function send(call: CollaborationCall, host: HostClient, data: JsonRecord) {
    // The source is checked and the request handed over without a wait in between, so unlike in
    // `spawn` one check is enough.
    const { message } = await host.call('session.collaboration.send', {
      ...sentBy(call, data, 'content'),
      sessionId: requiredText(data, 'sessionId'),
      kind: messageKind(data.kind),
    });
    return deliveries.send(message.id, call.signal);
  }

  return {
    drain,
    settle: deliveries.settle,

    async invoke(call: CollaborationCall): Promise<unknown> {
      const { operation, args, source, pluginContext, signal } = call;
      const pluginId = pluginContext?.pluginId;
      if (source !== 'plugin' || !pluginId) {
        throw failure(
          'PERMISSION_DENIED',
          'Session collaboration requires a trusted plugin context',
        );
      }
      // Exactly one argument is taken; a second one is refused rather than ignored.
      const data = args.length === 1 ? record(args[0]) : undefined;
      if (!data) throw failure('INVALID_ARGUMENT', 'One session operation object is required');
      const host = requireHost();
      checkCurrent(host, signal);

      switch (operation) {
        case 'session/collaboration/spawn':
          return spawn(call, host, data);
        case 'session/collaboration/send':
          return send(call, host, data);
        case 'session/collaboration/status': {
          const sessionId = requiredText(data, 'sessionId');
          // A single delivery that fails is only logged by the drain and doesn't fail the reading.
          await drain();
          return readSessionCollaboration(host, options.backends.getSidecar(), sessionId);
        }
        case 'session/collaboration/list':
          await drain();
          return host.call('session.collaboration.list');
        case 'session/collaboration/result': {
          // Read before the drain, so that a bad argument is refused without waiting for
          // deliveries.
          const wanted = {
            sessionId: requiredText(data, 'sessionId'),
            messageId: optionalText(data, 'messageId'),
            turnId: optionalText(data, 'turnId'),
          };
          await drain();
          return host.call('session.collaboration.result', wanted);
        }
        case 'session/collaboration/cancel': {
          // Cancelling needs no running turn, so the calling session may be undefined here.
          const cancelled = await deliveries.cancel({
            sessionId: requiredText(data, 'sessionId'),
            messageId: optionalText(data, 'messageId'),
            pluginId,
            sourceSessionId: pluginContext.sessionId,
          });
          await drain();
          return cancelled;
        }
        // Comes after the checks of caller, argument and host, so an unknown operation from anyone
        // but a plugin ends in PERMISSION_DENIED instead.
        default:
          throw failure('NOT_FOUND', 'Unknown session collaboration operation');
      }
    },
  };
}
