/*
 * Translates requests from extensions into calls to the host, the plugin area and the agent's
 * queue. The fields of a request are of unknown type, so they are brought into shape here before
 * they go further. Changing a model also tells the rest of the application.
 */
import type { AgentHostBridge } from '#main/agent';
import type { TrustedExtensionBridge } from '#main/children';
import type { Backends, MainEvents } from '#main/core';
import type { AgentExtensionBridge } from '#main/plugins';
import { normalizeMode } from '#shared/chat';
import { isSessionThinkingLevel } from '#shared/models';
import { stringOf } from '#shared/values';

export interface ExtensionBridgeOptions {
  backends: Backends;
  getAgentHostBridge(): Pick<AgentHostBridge, 'queue'>;
  agentExtensions: AgentExtensionBridge;
  events: Pick<MainEvents, 'models'>;
}

/**
 * Anything but an array counts as an empty list, so a malformed request publishes nothing instead
 * of failing.
 */
const list = (value: unknown) => (Array.isArray(value) ? value : []);

/** Carries out what the agent's trusted extensions ask for in their sessions. */
export function createExtensionBridge(options: ExtensionBridgeOptions): TrustedExtensionBridge {
  const { backends, getAgentHostBridge, agentExtensions, events } = options;

  // Looks the queue up for each request, so the bridge need not exist yet when this function runs.
  const queue = () => getAgentHostBridge().queue;

  return {
    publishCommands: ({ sessionId, commands }) =>
      agentExtensions.publishCommands(stringOf(sessionId), list(commands)),
    publishDiagnostics: ({ sessionId, diagnostics, reports }) =>
      agentExtensions.publishDiagnostics(stringOf(sessionId), list(diagnostics), list(reports)),
    requestUi: (request) => agentExtensions.requestUi(request),

    // A level that is not a known one is left out of the call, not sent as undefined or replaced.
    // If the host returns no session, nothing is announced.
    async configureModel({ sessionId, mode, providerId, modelId, thinkingLevel }) {
      const { session } = await backends.host().call('session.configure', {
        id: stringOf(sessionId).trim(),
        mode: normalizeMode(mode),
        providerId: stringOf(providerId),
        modelId: stringOf(modelId),
        ...(isSessionThinkingLevel(thinkingLevel) && { thinkingLevel }),
      });
      if (!session) return { ok: false, session: null };
      const isWhole = session.providerId && session.modelId;
      // Provider "p" with model "m" becomes "p/m"; if either is missing the key is null, never
      // half a key. It is taken from the session that the host returned, as what was asked for may
      // differ from it.
      const modelKey = isWhole ? `${session.providerId}/${session.modelId}` : null;
      const { thinkingLevel: chosen } = session;
      events.models.emit({
        sessionId: stringOf(sessionId).trim(),
        modelKey,
        thinkingLevel: chosen,
      });
      return { ok: true, session };
    },

    queuePush: ({ sessionId, content, idempotencyKey }) =>
      queue().push({
        sessionId: stringOf(sessionId),
        content: stringOf(content),
        ...(typeof idempotencyKey === 'string' && { idempotencyKey }),
      }),
    async queuePrioritize({ id }) {
      await queue().prioritize(stringOf(id));
      return { ok: true };
    },
  };
}
