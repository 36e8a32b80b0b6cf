/*
 * Translates the requests of agent extensions into calls on the host, the queue and the plugin
 * runtime. Their fields are loosely typed, so `text`, `list` and a few checks bring them into
 * shape first. The host and the queue are looked up anew for each request, because either may be
 * absent at that moment.
 */
import type { TrustedExtensionBridge } from '#main/children';
import { requireHost } from '#main/core';
import type { AgentExtensionBridge, PluginRuntime } from '#main/plugins';
import { normalizeMode } from '#shared/chat';
import type { HostClient } from '#shared/host';
import { isSessionThinkingLevel } from '#shared/models';
import type { AgentHostBridge } from '../ports.ts';

export interface ExtensionBridgeOptions {
  getHost(): HostClient | null;
  getAgentHostBridge(): Pick<AgentHostBridge, 'queue'> | null;
  agentExtensions: AgentExtensionBridge;
  plugins: Pick<PluginRuntime, 'broadcastEvent'>;
}

/**
 * Keeps the words "undefined" and "null" from being passed on as ids or content; a number such as
 * 5 becomes "5".
 */
const text = (value: unknown) => (value === undefined || value === null ? '' : String(value));
const list = (value: unknown) => (Array.isArray(value) ? value : []);

/** Carries out what the agent's trusted extensions ask for in their sessions. */
export function createExtensionBridge(options: ExtensionBridgeOptions): TrustedExtensionBridge {
  const { getHost, getAgentHostBridge, agentExtensions, plugins } = options;

  const queue = () => {
    const bridge = getAgentHostBridge();
    if (!bridge) throw new Error('agent host unavailable');
    return bridge.queue;
  };

  return {
    publishCommands: ({ sessionId, commands }) =>
      agentExtensions.publishCommands(text(sessionId), list(commands)),
    publishDiagnostics: ({ sessionId, diagnostics, reports }) =>
      agentExtensions.publishDiagnostics(text(sessionId), list(diagnostics), list(reports)),
    requestUi: (request) => agentExtensions.requestUi(request),

    async configureModel({ sessionId, mode, providerId, modelId, thinkingLevel }) {
      // A thinking level that is not a known one is left out of the request instead of being
      // passed on. The event below must follow this call, since it reports the values of the
      // session that the host returned.
      const { session } = await requireHost(getHost).call('session.configure', {
        id: text(sessionId).trim(),
        mode: normalizeMode(mode),
        providerId: text(providerId),
        modelId: text(modelId),
        ...(isSessionThinkingLevel(thinkingLevel) && { thinkingLevel }),
      });
      if (!session) return { ok: false, session: null };
      // A key needs both halves; with either one missing, plugins are told null rather than
      // something like "p/undefined".
      const isWhole = session.providerId && session.modelId;
      const modelKey = isWhole ? `${session.providerId}/${session.modelId}` : null;
      plugins.broadcastEvent('session:modelChanged', [
        { sessionId, modelKey, thinkingLevel: session.thinkingLevel },
      ]);
      return { ok: true, session };
    },

    // The idempotency key is handed on only if it is a string; otherwise the field is absent, not
    // undefined.
    queuePush: ({ sessionId, content, idempotencyKey }) =>
      queue().push({
        sessionId: text(sessionId),
        content: text(content),
        ...(typeof idempotencyKey === 'string' && { idempotencyKey }),
      }),
    async queuePrioritize({ id }) {
      await queue().prioritize(text(id));
      return { ok: true };
    },
  };
}
